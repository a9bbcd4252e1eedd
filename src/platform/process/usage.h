// What this process uses of the machine.
#pragma once

#include <cstdint>
#include <optional>

namespace platform {

// The processor time of all threads since the process started, in ms.
struct processor_time {
    std::uint64_t kernel, user;
};

processor_time used_processor_time();

// Sizes in bytes.
struct memory_use {
    std::uint64_t resident;       // in RAM, shared pages included
    std::uint64_t private_memory; // its own data, in RAM or swapped out
};

std::optional<memory_use> used_memory();

// All reads and writes since the process started, of files, sockets and pipes, whether or not a disk was
// needed.
struct transfer_counters {
    std::uint64_t read_count, read_bytes;
    std::uint64_t write_count, write_bytes;
};

std::optional<transfer_counters> counted_transfers();

} // namespace platform

#pragma once

#include "platform/process/usage.h"
#include "plugin_support/host_access/zu_data.h"

#include <cstdint>

namespace dorrin {

// What the process used between two moments. Times are in ms, sizes in bytes.
struct pfmc_sample {
    std::uint64_t download_bytes, upload_bytes;
    std::uint64_t kernel_time, user_time; // of the processor
    std::uint64_t unit_time;              // that passed
    platform::memory_use memory;          // at the second moment
    platform::transfer_counters transfers;

    // Returns the form in which the statistics server gets it.
    plugin_support::zu_data to_record() const;
};

// Measures the process's usage step by step. Frame thread only.
class usage_meter {
public:
    // Begins the first step.
    void start() { now_.read(); }
    // Ends a step and begins the next one.
    pfmc_sample take_sample();

private:
    // Counters that run since the process started.
    struct counters {
        // Reads all of them. One that is not available just now keeps its value.
        void read();

        std::uint64_t download_bytes = 0, upload_bytes = 0;
        std::uint64_t tick = 0;
        platform::processor_time processor{};
        platform::transfer_counters transfers{};
    };

    counters now_;
};

} // namespace dorrin

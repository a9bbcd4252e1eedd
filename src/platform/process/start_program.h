// Starting other programs. A program is a path in the system's form, or a bare name that is looked up in
// PATH. Its arguments reach it unchanged; no shell is involved. It gets none of this process's files and
// blocks no signal.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace platform {

// Starts a program that runs on by itself. Returns false if it cannot be started.
bool start_program(std::string_view program, std::span<const std::string> arguments);

struct program_result {
    int exit_code = -1; // 128 and more if a signal ended it
    std::string output; // what it wrote to its standard output, at most 64 KiB
};

// Runs a program to its end. Returns nullopt if it cannot be started, or is killed because it takes too long.
std::optional<program_result> run_program(std::string_view program, std::span<const std::string> arguments,
                                          std::uint32_t milliseconds);

// Replaces this process by the program, which keeps its process id and terminal. Returns only if that fails.
void replace_this_program(std::string_view program, std::span<const std::string> arguments);

} // namespace platform

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace sync_driver {

inline constexpr const char* usage =
    "usage: sync_driver [--register] [--clock-rate N] ACCOUNT PASSWORD FOLDER";

struct options {
    bool registers = false;
    std::uint32_t clock_rate = 1;
    std::string account;
    std::string password;
    std::string folder; // a Linux path
};

// Reads the arguments after the program's name. Returns nullopt if they do not match the usage.
std::optional<options> parse_options(std::span<char*> arguments);

} // namespace sync_driver

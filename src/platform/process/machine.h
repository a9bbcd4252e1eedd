// Facts about the machine and its user.
#pragma once

#include "interfaces/com/guid.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

struct system_version {
    std::uint32_t major, minor, build, platform_id;
    std::uint16_t service_pack_major, service_pack_minor;
    std::string_view service_pack;
    bool workstation;
};

// The operating system version that the program assumes, and reports to its servers, on every machine.
inline constexpr system_version this_system{6, 1, 7601, 2, 1, 0, "Service Pack 1", true};

std::uint64_t physical_memory(); // in bytes

struct screen_size {
    std::uint32_t width, height;
};

screen_size primary_screen(); // 0 by 0 if there is no screen

// Returns the id of the user's language and country, such as 1033 for American English and 2052 for mainland
// Chinese.
std::uint16_t language_id();

std::optional<std::string> user_name();
std::optional<std::string> host_name();

// Returns a new random GUID, or nullopt if the system has no source of random numbers.
std::optional<guid> create_guid();

} // namespace platform

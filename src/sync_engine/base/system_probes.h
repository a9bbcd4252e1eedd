// The engine's queries about the machine that it runs on.
#pragma once

#include "platform/process/machine.h"

#include <cstdint>

namespace halvesta {

enum windows_class : std::int32_t {
    windows_older = 0,
    windows_2000 = 1,
    windows_xp = 2,
    windows_server_2003 = 3,
    windows_vista = 4,
    windows_server_2008 = 5,
    windows_7_or_later = 6,
};

constexpr windows_class
windows_version_class(const platform::system_version& version = platform::this_system) {
    if (version.major < 5) return windows_older;
    if (version.major == 5)
        return version.minor == 0 ? windows_2000 : version.minor == 1 ? windows_xp : windows_server_2003;
    if (version.major > 6) return windows_7_or_later;
    if (!version.workstation) return windows_server_2008;
    return version.minor == 0 ? windows_vista : windows_7_or_later;
}

constexpr void service_pack_version(std::uint32_t& major, std::uint32_t& minor) {
    major = platform::this_system.service_pack_major;
    minor = platform::this_system.service_pack_minor;
}

// The process's integrity level. There is no sandbox here, so it is always that of a normal user program.
inline constexpr std::uint32_t medium_integrity = 0x2000;
constexpr bool process_integrity_level(std::uint32_t& level) {
    level = medium_integrity;
    return true;
}
constexpr bool is_low_integrity() {
    std::uint32_t level = 0;
    return process_integrity_level(level) && level < medium_integrity;
}

// Returns true if there is certainly no network: no adapter is up, not even the loopback.
bool no_network_listed();

} // namespace halvesta

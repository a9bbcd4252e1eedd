// Speeds are bytes per second in 32 signed bits, so that an unknown one is below every other.
#pragma once

#include <algorithm>
#include <cstdint>

namespace wendle {

inline constexpr std::int32_t unknown_speed = -1;

// Returns the speed, limited to the highest that fits.
constexpr std::int32_t to_speed(std::uint64_t bytes_per_second) {
    return static_cast<std::int32_t>(std::min<std::uint64_t>(bytes_per_second, INT32_MAX));
}

// Returns the speed of a transfer, or unknown_speed if it took no time.
constexpr std::int32_t speed_of(std::uint64_t bytes, std::uint64_t milliseconds) {
    if (milliseconds == 0) return unknown_speed;
    return to_speed(std::min(bytes, UINT64_MAX / 1000) * 1000 / milliseconds);
}

} // namespace wendle

// Speeds are bytes per second in 32 signed bits, so that an unknown one is below every other. Times are in
// milliseconds, and an unknown one is above every other.
#pragma once

#include <algorithm>
#include <cstdint>

namespace wendle {

inline constexpr std::int32_t unknown_speed = -1;
inline constexpr std::uint64_t unknown_time = ~std::uint64_t{0};

// Returns the speed, limited to the highest that fits.
constexpr std::int32_t to_speed(std::uint64_t bytes_per_second) {
    return static_cast<std::int32_t>(std::min<std::uint64_t>(bytes_per_second, INT32_MAX));
}

// Returns the speed of a transfer, or unknown_speed if it took no time.
constexpr std::int32_t speed_of(std::uint64_t bytes, std::uint64_t milliseconds) {
    if (milliseconds == 0) return unknown_speed;
    return to_speed(std::min(bytes, UINT64_MAX / 1000) * 1000 / milliseconds);
}

// Returns the time that a transfer takes, or unknown_time at speed 0.
constexpr std::uint64_t transfer_time(std::uint64_t bytes, std::uint32_t speed) {
    constexpr std::uint64_t max_bytes = std::uint64_t{1} << 53; // a server may announce any size
    return speed == 0 ? unknown_time : std::min(bytes, max_bytes) * 1000 / speed;
}

} // namespace wendle

// The time since the system's start, and calendar time.
#pragma once

#include <cstdint>

namespace platform {

// Milliseconds since start. The count begins at one hour, so that code which compares a tick with 0, or with
// a moment before the start, is right from the first call on. The short form wraps every 49 days.
std::uint64_t tick64();
std::uint32_t tick();

// For tests: the count goes on from this value. Waits and timers of the operating system do not notice.
void set_tick64(std::uint64_t now);

// Hundreds of nanoseconds since 1601, as files carry them.
using file_time = std::uint64_t;
inline constexpr std::int64_t file_time_second = 10'000'000;
inline constexpr std::int64_t seconds_to_1970 = 11'644'473'600; // where other clocks begin

file_time current_file_time();

struct calendar_time {
    std::uint16_t year, month, day_of_week, day, hour, minute, second, milliseconds;
};

calendar_time to_utc(file_time time);
calendar_time to_local(file_time time);
file_time from_utc(const calendar_time& time);
file_time from_local(const calendar_time& time);

} // namespace platform

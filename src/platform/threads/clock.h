// The tick count and calendar time.
#pragma once

#include <chrono>
#include <cstdint>

namespace platform {

// Returns the milliseconds since boot, plus one hour: code that compares a tick with 0, or subtracts an
// interval from it, is correct from the first call on. The 32-bit form wraps every 49 days.
std::uint64_t tick64();
std::uint32_t tick();

// For tests: makes the tick continue from this value. Waits in progress are not affected.
void set_tick64(std::uint64_t now);

// For tests: makes the tick run `rate` times as fast as real time, without a jump. Timeouts and periods given
// to this layer count in ticks and shrink with it; calendar time, file times and the kernel's own timeouts
// stay real. With 0 the tick stands still, and only set_tick64 moves it. Call it only while no other thread
// uses the tick, so not while a frame runs.
void set_clock_rate(std::uint32_t rate);

// Returns the real time that this many ticks take, for timers of other libraries.
std::chrono::milliseconds real_time(std::uint32_t ticks);

// Returns the real time since boot, with that for which the computer has slept. The tick stands still then.
std::chrono::milliseconds time_since_boot();

// A timestamp in units of 100 nanoseconds since 1601, UTC.
using file_time = std::uint64_t;
inline constexpr std::int64_t file_time_second = 10'000'000;
inline constexpr std::int64_t seconds_to_1970 = 11'644'473'600; // from 1601 to the Unix epoch

file_time current_file_time();

struct calendar_time {
    std::uint16_t year, month, day_of_week, day, hour, minute, second, milliseconds;
};

// Split a timestamp into its fields. Return all zeros for one above INT64_MAX.
calendar_time to_utc(file_time time);
calendar_time to_local(file_time time);

// Return the timestamp for these fields, ignoring day_of_week, or 0 if they are not a valid date and time.
file_time from_utc(const calendar_time& time);
file_time from_local(const calendar_time& time);

} // namespace platform

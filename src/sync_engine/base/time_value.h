// The times of files, as the engine compares and stores them.
#pragma once

#include "platform/threads/clock.h"

#include <cstdint>

namespace halvesta {

// Microseconds since 1601-01-01 UTC.
using time_value = std::int64_t;

// The microseconds between two times; can be added to or subtracted from a time.
using time_span = std::int64_t;

inline constexpr time_span microseconds_per_millisecond = 1000;
inline constexpr time_span microseconds_per_second = 1000 * microseconds_per_millisecond;
inline constexpr time_span microseconds_per_minute = 60 * microseconds_per_second;
inline constexpr time_span microseconds_per_hour = 60 * microseconds_per_minute;
inline constexpr time_span microseconds_per_day = 24 * microseconds_per_hour;

constexpr time_span span_from_milliseconds(std::int64_t milliseconds) {
    return milliseconds * microseconds_per_millisecond;
}
// These truncate to whole units.
constexpr std::int64_t days_in(time_span span) {
    return span / microseconds_per_day;
}
constexpr std::int64_t hours_in(time_span span) {
    return span / microseconds_per_hour;
}
constexpr std::int64_t minutes_in(time_span span) {
    return span / microseconds_per_minute;
}
constexpr std::int64_t seconds_in(time_span span) {
    return span / microseconds_per_second;
}
constexpr std::int64_t milliseconds_in(time_span span) {
    return span / microseconds_per_millisecond;
}
// Rounds up, so that a wait of this length does not end too early.
constexpr std::int64_t milliseconds_rounded_up(time_span span) {
    return milliseconds_in(span + microseconds_per_millisecond - 1);
}

constexpr time_value time_from_file_time(platform::file_time time) {
    return static_cast<time_value>(time / 10);
}
constexpr platform::file_time time_to_file_time(time_value time) {
    return static_cast<platform::file_time>(time) * 10;
}
inline time_value time_now() {
    return time_from_file_time(platform::current_file_time());
}

constexpr time_value unix_epoch_time() {
    return platform::seconds_to_1970 * microseconds_per_second;
}
// 0 means "no time" in both forms.
constexpr time_value time_from_unix_seconds(std::int64_t seconds) {
    return seconds == 0 ? 0 : (seconds + platform::seconds_to_1970) * microseconds_per_second;
}
constexpr std::int64_t time_to_unix_seconds(time_value time) {
    return time == 0 ? 0 : (time - unix_epoch_time()) / microseconds_per_second;
}

// Calendar fields in local time or UTC. Invalid fields give the time 0; a time outside the calendar's range
// gives the year 0.
using platform::calendar_time;
time_value time_from_calendar(bool local, const calendar_time& fields);
calendar_time time_to_calendar(bool local, time_value time);
time_value local_day_start(time_value time);
constexpr bool value_in_range(std::int32_t value, std::int32_t low, std::int32_t high) { // inclusive
    return low <= value && value <= high;
}
bool calendar_time_is_valid(const calendar_time& fields); // ignores the year; allows a leap second

// Returns monotonic microseconds, unaffected by changes of the system clock.
inline std::int64_t tick_clock_now() {
    return static_cast<std::int64_t>(platform::tick64()) * 1000;
}
// Returns the system time, read at most once a minute and extrapolated in between. Not thread-safe.
time_value coarse_clock_now();
time_value restart_coarse_clock();

} // namespace halvesta

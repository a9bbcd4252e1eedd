/*
 * Converts times to and from calendar fields by way of the platform's file times, and keeps a
 * cheap clock. That clock adds elapsed ticks to a stored pair of tick count and system time, which
 * its two functions share.
 */
#include "sync_engine/base/time_value.h"

namespace halvesta {
namespace {

struct {
    std::int64_t ticks = 0;
    time_value time = 0;
} coarse_base;

} // namespace

time_value time_from_calendar(bool local, const calendar_time& fields) {
    return time_from_file_time(local ? platform::from_local(fields) : platform::from_utc(fields));
}

calendar_time time_to_calendar(bool local, time_value time) {
    const platform::file_time file_time = time_to_file_time(time);
    return local ? platform::to_local(file_time) : platform::to_utc(file_time);
}

// A local 15:42:10.250 becomes 00:00:00.000 of the same local day, returned again as a UTC-based
// time.
time_value local_day_start(time_value time) {
    calendar_time fields = time_to_calendar(true, time);
    fields.hour = fields.minute = fields.second = fields.milliseconds = 0;
    return time_from_calendar(true, fields);
}

bool calendar_time_is_valid(const calendar_time& fields) {
    return value_in_range(fields.month, 1, 12) && value_in_range(fields.day_of_week, 0, 6) &&
           value_in_range(fields.day, 1, 31) && value_in_range(fields.hour, 0, 23) &&
           value_in_range(fields.minute, 0, 59) && value_in_range(fields.second, 0, 60) &&
           value_in_range(fields.milliseconds, 0, 999);
}

time_value restart_coarse_clock() {
    coarse_base = {tick_clock_now(), time_now()};
    return coarse_base.time;
}

time_value coarse_clock_now() {
    constexpr std::int64_t longest = 60 * microseconds_per_second;
    const std::int64_t elapsed = tick_clock_now() - coarse_base.ticks;
    // A zero base time means that the clock was never started. At 30 seconds after the base the
    // result is the base plus 30,000,000; past 60 seconds the system time is read again, which
    // picks up changes to it.
    return coarse_base.time == 0 || elapsed > longest ? restart_coarse_clock() : coarse_base.time + elapsed;
}

} // namespace halvesta

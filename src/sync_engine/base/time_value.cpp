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

time_value local_day_start(time_value time) {
    calendar_time fields = time_to_calendar(true, time);
    fields.hour = fields.minute = fields.second = fields.milliseconds = 0;
    return time_from_calendar(true, fields);
}

bool calendar_time_is_valid(const calendar_time& fields) {
    return fields.month >= 1 && fields.month <= 12 && fields.day_of_week <= 6 && fields.day >= 1 &&
           fields.day <= 31 && fields.hour <= 23 && fields.minute <= 59 && fields.second <= 60 &&
           fields.milliseconds <= 999;
}

time_value restart_coarse_clock() {
    coarse_base = {tick_clock_now(), time_now()};
    return coarse_base.time;
}

time_value coarse_clock_now() {
    constexpr std::int64_t longest = 60 * microseconds_per_second;
    const std::int64_t elapsed = tick_clock_now() - coarse_base.ticks;
    return coarse_base.time == 0 || elapsed > longest ? restart_coarse_clock() : coarse_base.time + elapsed;
}

} // namespace halvesta

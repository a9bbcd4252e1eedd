/*
 * Derives the tick from the monotonic clock and converts file times to and from calendar fields.
 * The tick is the uptime scaled by clock_rate plus tick_offset, two atomics that all threads
 * share; set_tick64 changes the offset, and set_clock_rate changes both. real_duration applies the
 * rate in reverse, for waits and timers. split() and join() do the calendar work for UTC and local
 * time alike, with the C library function they are given making the difference.
 */
#include "platform/threads/clock.h"

#include "platform/error.h"
#include "platform/threads/internal/real_duration.h"

#include <atomic>
#include <chrono>
#include <ctime>

namespace platform {
namespace {

constexpr std::uint64_t first_tick = 60 * 60 * 1000;
constexpr file_time millisecond = file_time_second / 1000;

constexpr std::uint64_t nanoseconds_per_millisecond = 1'000'000;

// The tick is ticks_in(uptime()) + tick_offset.
std::atomic<std::uint64_t> tick_offset{first_tick};
std::atomic<std::uint32_t> clock_rate{1};

timespec uptime() {
    timespec now;
    ::clock_gettime(CLOCK_MONOTONIC, &now);
    return now;
}

std::uint64_t ticks_in(const timespec& span) {
    const std::uint64_t rate = clock_rate.load(std::memory_order_relaxed);
    // Multiplying before dividing keeps fractions of a millisecond: at rate 3, 500,000 ns count as
    // 1 tick, not 0. Less than 10^9 nanoseconds times any 32-bit rate still fits in 64 bits.
    return span.tv_sec * rate * 1000 + span.tv_nsec * rate / nanoseconds_per_millisecond;
}

calendar_time split(file_time time, std::tm* (*convert)(const std::time_t*, std::tm*)) {
    // Keeps the signed arithmetic below in range.
    if (time > INT64_MAX) return {};
    const std::time_t unix_time = static_cast<std::int64_t>(time / file_time_second) - seconds_to_1970;
    std::tm fields;
    convert(&unix_time, &fields);
    const auto narrow = [](std::uint64_t value) { return static_cast<std::uint16_t>(value); };
    // The order is that of calendar_time, with the weekday before the day of the month. tm counts
    // years from 1900 and months from 0. A remainder of 1,234,567 units gives 123 milliseconds.
    return {narrow(fields.tm_year + 1900), narrow(fields.tm_mon + 1),
            narrow(fields.tm_wday),        narrow(fields.tm_mday),
            narrow(fields.tm_hour),        narrow(fields.tm_min),
            narrow(fields.tm_sec),         narrow(time % file_time_second / millisecond)};
}

bool is_valid(const calendar_time& time) {
    const std::chrono::year_month_day day{std::chrono::year(time.year), std::chrono::month(time.month),
                                          std::chrono::day(time.day)};
    // File times start in 1601, so an earlier year has none. day.ok() knows the length of each
    // month and rejects 29 February 2023. Second 60 is refused as well.
    return time.year >= 1601 && day.ok() && time.hour < 24 && time.minute < 60 && time.second < 60 &&
           time.milliseconds < 1000;
}

file_time join(const calendar_time& time, std::time_t (*convert)(std::tm*)) {
    if (!is_valid(time)) {
        set_last_error(invalid_parameter);
        return 0;
    }
    std::tm fields{};
    fields.tm_year = time.year - 1900;
    fields.tm_mon = time.month - 1;
    fields.tm_mday = time.day;
    fields.tm_hour = time.hour;
    fields.tm_min = time.minute;
    fields.tm_sec = time.second;
    fields.tm_isdst = -1; // let the zone's rules for that day decide
    // Half a second into 1970 UTC gives (0 + 11,644,473,600) * 10,000,000 + 500 * 10,000 =
    // 116,444,736,005,000,000.
    return static_cast<file_time>(convert(&fields) + seconds_to_1970) * file_time_second +
           time.milliseconds * millisecond;
}

} // namespace

std::uint64_t tick64() {
    return ticks_in(uptime()) + tick_offset.load(std::memory_order_relaxed);
}

std::uint32_t tick() {
    return static_cast<std::uint32_t>(tick64());
}

void set_tick64(std::uint64_t now) {
    // The subtraction may wrap, and the addition in tick64 wraps back: setting 5 at an uptime of
    // 100 ticks stores 2^64 - 95, and the sum is 5 again.
    tick_offset = now - ticks_in(uptime());
}

void set_clock_rate(std::uint32_t rate) {
    // One reading serves both calculations, so no time is lost between them. At 10 s of uptime and
    // the initial offset the tick is 3,610,000; rate 5 makes the uptime 50,000 ticks, so the
    // offset becomes 3,560,000.
    const timespec now = uptime();
    const std::uint64_t current_tick = ticks_in(now) + tick_offset;
    // Between these two stores a reader would combine the new rate with the old offset, hence the
    // rule that no other thread uses the tick meanwhile.
    clock_rate = rate;
    tick_offset = current_tick - ticks_in(now);
}

std::chrono::nanoseconds real_duration(std::uint32_t ticks) {
    const std::uint32_t rate = clock_rate.load(std::memory_order_relaxed);
    // The tick stands still, so no wait is long enough; a year stands in for forever and avoids
    // dividing by zero.
    if (rate == 0) return std::chrono::years(1);
    // Adding rate - 1 rounds up: one tick at rate 3 takes 333,334 ns.
    return std::chrono::nanoseconds((ticks * nanoseconds_per_millisecond + rate - 1) / rate);
}

std::chrono::milliseconds real_time(std::uint32_t ticks) {
    // Rounds up a second time, so that a timer in whole milliseconds does not fire before the tick
    // is due.
    return std::chrono::ceil<std::chrono::milliseconds>(real_duration(ticks));
}

std::chrono::milliseconds time_since_boot() {
    timespec now;
    ::clock_gettime(CLOCK_BOOTTIME, &now);
    return std::chrono::milliseconds(now.tv_sec * 1000 + now.tv_nsec / nanoseconds_per_millisecond);
}

file_time current_file_time() {
    using file_ticks = std::chrono::duration<std::int64_t, std::ratio<1, file_time_second>>;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return static_cast<file_time>(std::chrono::duration_cast<file_ticks>(now).count()) +
           seconds_to_1970 * file_time_second;
}

calendar_time to_utc(file_time time) {
    return split(time, ::gmtime_r);
}

calendar_time to_local(file_time time) {
    return split(time, ::localtime_r);
}

file_time from_utc(const calendar_time& time) {
    return join(time, ::timegm);
}

file_time from_local(const calendar_time& time) {
    // Where a clock change makes a local time occur twice, mktime has to pick one, so a trip
    // through to_local and back may shift by an hour.
    return join(time, ::mktime);
}

} // namespace platform

#include "platform/threads/clock.h"

#include "platform/queue/completion_queue.h"
#include "platform/threads/wait.h"
#include "support/fast_clock.h"

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <gtest/gtest.h>
#include <string>

namespace platform {

bool operator==(const calendar_time& a, const calendar_time& b) {
    return a.year == b.year && a.month == b.month && a.day_of_week == b.day_of_week && a.day == b.day &&
           a.hour == b.hour && a.minute == b.minute && a.second == b.second &&
           a.milliseconds == b.milliseconds;
}

void PrintTo(const calendar_time& t, std::ostream* out) {
    *out << t.year << '-' << t.month << '-' << t.day << " (" << t.day_of_week << ") " << t.hour << ':'
         << t.minute << ':' << t.second << '.' << t.milliseconds;
}

} // namespace platform

namespace {

using platform::calendar_time;
using platform::file_time;

constexpr file_time to_1970 = 116'444'736'000'000'000;
constexpr file_time hour = 36'000'000'000;

struct moment {
    file_time time;
    calendar_time calendar;
};

TEST(clock, turns_file_times_into_calendar_times_and_back) {
    const moment cases[] = {
        {0, {1601, 1, 1, 1, 0, 0, 0, 0}},
        {to_1970 - 10'000, {1969, 12, 3, 31, 23, 59, 59, 999}},
        {to_1970, {1970, 1, 4, 1, 0, 0, 0, 0}},
        {to_1970 + 951'782'400 * 10'000'000ull, {2000, 2, 2, 29, 0, 0, 0, 0}},
        {to_1970 + 1'234'567'890 * 10'000'000ull + 1'230'000, {2009, 2, 5, 13, 23, 31, 30, 123}},
        {to_1970 + 4'107'542'400 * 10'000'000ull, {2100, 3, 1, 1, 0, 0, 0, 0}},
    };
    for (const auto& [time, calendar] : cases) {
        EXPECT_EQ(platform::to_utc(time), calendar);
        EXPECT_EQ(platform::from_utc(calendar), time);
    }
    EXPECT_EQ(platform::to_utc(~file_time{0}).year, 0);
}

TEST(clock, refuses_invalid_calendar_fields) {
    for (const calendar_time wrong :
         {calendar_time{2023, 2, 0, 29}, calendar_time{2023, 0, 0, 1}, calendar_time{2023, 1, 0, 0},
          calendar_time{1600, 1, 0, 1}, calendar_time{2023, 1, 0, 1, 24}, calendar_time{2023, 1, 0, 1, 0, 60},
          calendar_time{2023, 1, 0, 1, 0, 0, 0, 1000}})
        EXPECT_EQ(platform::from_utc(wrong), 0u);
}

class time_zone {
public:
    explicit time_zone(const char* rules) {
        if (const char* old = std::getenv("TZ")) old_ = old;
        ::setenv("TZ", rules, 1);
        ::tzset();
    }
    ~time_zone() {
        old_.empty() ? ::unsetenv("TZ") : ::setenv("TZ", old_.c_str(), 1);
        ::tzset();
    }

private:
    std::string old_;
};

TEST(clock, follows_daylight_saving_time) {
    const time_zone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    const calendar_time winter{2024, 1, 1, 15, 12, 0, 0, 7};
    const calendar_time summer{2024, 7, 1, 15, 12, 0, 0, 7};
    EXPECT_EQ(platform::from_local(winter), platform::from_utc(winter) - hour);
    EXPECT_EQ(platform::from_local(summer), platform::from_utc(summer) - 2 * hour);
    EXPECT_EQ(platform::to_local(platform::from_local(winter)), winter);
    EXPECT_EQ(platform::to_local(platform::from_local(summer)), summer);
}

TEST(clock, counts_from_an_hour_on_and_from_where_it_is_set) {
    EXPECT_GE(platform::tick64(), 3'600'000u);
    const std::uint64_t before = platform::tick64();
    platform::set_tick64(0xFFFF'FFFF);
    EXPECT_GE(platform::tick64(), 0xFFFF'FFFFu);
    while (platform::tick64() == 0xFFFF'FFFF) {
    }
    EXPECT_LT(platform::tick(), 0x8000'0000u);
    platform::set_tick64(before);
    EXPECT_GE(platform::tick64(), before);
}

TEST(clock, changes_its_rate_without_a_jump) {
    constexpr std::uint32_t rate = 1000;
    const auto real_start = std::chrono::steady_clock::now();
    const std::uint64_t before = platform::tick64();
    std::uint64_t during = 0;
    {
        const fast_clock fast(rate);
        during = platform::tick64();
    }
    const std::uint64_t after = platform::tick64();
    const std::chrono::duration<double, std::milli> elapsed = std::chrono::steady_clock::now() - real_start;
    EXPECT_LE(before, during);
    EXPECT_LE(during, after);
    EXPECT_LE(after - before, elapsed.count() * rate + 3); // each of the three intervals may round up
}

// A wait that ignored the rate would take an hour.
TEST(clock, makes_every_wait_count_in_ticks) {
    constexpr std::uint32_t ticks = 3'600'000;
    const fast_clock fast(700'000);
    const auto never_set = platform::create_event(platform::reset::manual);
    const std::pair<const char*, std::function<void()>> waits[] = {
        {"sleep", [] { platform::sleep(ticks); }},
        {"wait", [&] { platform::wait(never_set.get(), ticks); }},
        {"timer", [] { platform::wait(platform::create_timer(ticks).get()); }},
        {"take", [] { platform::completion_queue().take(ticks); }},
    };
    for (const auto& [name, wait] : waits) {
        const std::uint64_t start = platform::tick64();
        wait();
        EXPECT_GE(platform::tick64() - start, ticks) << name;
    }
}

TEST(clock, agrees_with_the_system_about_now) {
    const auto before = static_cast<file_time>(std::time(nullptr));
    const file_time now = (platform::current_file_time() - to_1970) / 10'000'000;
    EXPECT_GE(now, before);
    EXPECT_LE(now, static_cast<file_time>(std::time(nullptr)) + 1);
}

} // namespace

#include "sync_engine/base/time_value.h"

#include <gtest/gtest.h>

namespace halvesta {
namespace {

TEST(time_value, turns_into_other_times_and_back) {
    EXPECT_EQ(time_from_unix_seconds(0), 0);
    EXPECT_EQ(time_to_unix_seconds(0), 0);
    EXPECT_EQ(time_from_unix_seconds(1), 11'644'473'601'000'000);
    EXPECT_EQ(time_to_unix_seconds(time_from_unix_seconds(-1)), -1);
    EXPECT_EQ(time_from_file_time(time_to_file_time(123) + 9), 123);
}

TEST(time_value, counts_whole_units_between_two_times) {
    const time_span span = microseconds_per_day + 2 * microseconds_per_hour + span_from_milliseconds(1) + 1;
    EXPECT_EQ(days_in(span), 1);
    EXPECT_EQ(hours_in(-span), -26);
    EXPECT_EQ(minutes_in(span), 26 * 60);
    EXPECT_EQ(seconds_in(span), 26 * 3600);
    EXPECT_EQ(milliseconds_in(span), 26 * 3'600'000 + 1);
    EXPECT_EQ(milliseconds_rounded_up(span), 26 * 3'600'000 + 2);
}

TEST(time_value, has_calendar_fields) {
    const calendar_time noon = {2024, 2, 4, 29, 12, 30, 59, 7};
    const time_value time = time_from_calendar(false, noon);
    EXPECT_EQ(time, time_from_unix_seconds(1'709'209'859) + 7000);
    EXPECT_EQ(time_to_calendar(false, time).day_of_week, 4);

    const calendar_time day = time_to_calendar(true, local_day_start(time));
    EXPECT_EQ(day.hour + day.minute + day.second + day.milliseconds, 0);
    EXPECT_EQ(day.day, time_to_calendar(true, time).day);

    EXPECT_EQ(time_from_calendar(false, {2023, 2, 0, 29}), 0);
    EXPECT_EQ(time_to_calendar(false, -1).year, 0);
}

TEST(time_value, validates_calendar_fields) {
    EXPECT_TRUE(calendar_time_is_valid({2024, 12, 6, 31, 23, 59, 60, 999}));
    EXPECT_FALSE(calendar_time_is_valid({2024, 0, 0, 1}));
    EXPECT_FALSE(calendar_time_is_valid({2024, 1, 0, 0}));
    EXPECT_FALSE(calendar_time_is_valid({2024, 1, 0, 1, 24}));
    EXPECT_FALSE(calendar_time_is_valid({2024, 1, 0, 1, 0, 0, 0, 1000}));
}

} // namespace
} // namespace halvesta

#include "plugin_support/base/speed_calculator.h"

#include "platform/clock.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

// The window slides by the system's clock, which each test sets. Slots begin at whole multiples of 250 ms.
class speed_calculator_test : public testing::TestWithParam<std::uint64_t> {
protected:
    void at(std::uint64_t ms) { platform::set_tick64(GetParam() + ms); }
};

TEST_P(speed_calculator_test, counts_the_time_just_past) {
    at(0);
    speed_calculator speed(10, 250);
    EXPECT_EQ(speed.get_speed(), 0);
    speed.add_bytes(1000);
    EXPECT_EQ(speed.get_speed(), 4000) << "one slot";
    at(250);
    speed.add_bytes(500);
    EXPECT_EQ(speed.get_speed(), 3000) << "two slots";
    speed_calculator copy = speed;
    copy.add_bytes(500);
    at(2250);
    EXPECT_EQ(speed.get_speed(), 600) << "all ten";
    EXPECT_EQ(copy.get_speed(), 800);
    at(2500);
    EXPECT_EQ(speed.get_speed(), 200) << "the first slot fell out";
    at(2750);
    EXPECT_EQ(speed.get_speed(), 0);
}

TEST_P(speed_calculator_test, forgets_after_a_pause_and_a_reset) {
    at(0);
    speed_calculator speed(10, 250);
    for (int slot = 0; slot < 10; ++slot) {
        at(slot * 250);
        speed.add_bytes(1000);
    }
    EXPECT_EQ(speed.get_speed(), 4000);
    at(1'000'000);
    EXPECT_EQ(speed.get_speed(), 0);
    speed.add_bytes(1000);
    EXPECT_EQ(speed.get_speed(), 400) << "the window stays ten slots long";
    speed.reset();
    EXPECT_EQ(speed.get_speed(), 0);
    speed.add_bytes(1000);
    EXPECT_EQ(speed.get_speed(), 4000) << "and begins with one again";
}

// Right after the system's start, in its midst, and while the short form of the tick wraps.
INSTANTIATE_TEST_SUITE_P(moments, speed_calculator_test,
                         testing::Values(0, 3'600'000, (std::uint64_t{1} << 32) / 250 * 250 - 1000));

} // namespace
} // namespace plugin_support

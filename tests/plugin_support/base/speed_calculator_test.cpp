#include "plugin_support/base/speed_calculator.h"

#include "platform/threads/clock.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

// The window slides by the system's clock, which each test sets. The slots are minutes long, so that it does
// not matter how much time the test itself takes.
constexpr std::uint64_t slot = 250'000;

class speed_calculator_test : public testing::TestWithParam<std::uint64_t> {
protected:
    void in_slot(std::uint64_t number) { platform::set_tick64((GetParam() + number) * slot); }
};

TEST_P(speed_calculator_test, counts_the_time_just_past) {
    in_slot(0);
    speed_calculator speed(10, slot);
    EXPECT_EQ(speed.get_speed(), 0);
    speed.add_bytes(1'000'000);
    EXPECT_EQ(speed.get_speed(), 4000) << "one slot";
    in_slot(1);
    speed.add_bytes(500'000);
    EXPECT_EQ(speed.get_speed(), 3000) << "two slots";
    speed_calculator copy = speed;
    copy.add_bytes(500'000);
    in_slot(9);
    EXPECT_EQ(speed.get_speed(), 600) << "all ten";
    EXPECT_EQ(copy.get_speed(), 800);
    in_slot(10);
    EXPECT_EQ(speed.get_speed(), 200) << "the first slot fell out";
    in_slot(11);
    EXPECT_EQ(speed.get_speed(), 0);
}

TEST_P(speed_calculator_test, forgets_after_a_pause_and_a_reset) {
    in_slot(0);
    speed_calculator speed(10, slot);
    for (int i = 0; i < 10; ++i) {
        in_slot(i);
        speed.add_bytes(1'000'000);
    }
    EXPECT_EQ(speed.get_speed(), 4000);
    in_slot(1000);
    EXPECT_EQ(speed.get_speed(), 0);
    speed.add_bytes(1'000'000);
    EXPECT_EQ(speed.get_speed(), 400) << "the window stays ten slots long";
    speed.reset();
    EXPECT_EQ(speed.get_speed(), 0);
    speed.add_bytes(1'000'000);
    EXPECT_EQ(speed.get_speed(), 4000) << "and begins with one again";
}

// Right after boot, in mid-uptime, and while the 32-bit tick wraps.
INSTANTIATE_TEST_SUITE_P(moments, speed_calculator_test,
                         testing::Values(0, 100, (std::uint64_t{1} << 32) / slot - 4));

} // namespace
} // namespace plugin_support

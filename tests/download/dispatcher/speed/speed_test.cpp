/*
 * Feeds speed meters with known byte counts at known times and compares what they report with sums
 * worked out by hand. The first test passes the times in as arguments, while the other two move
 * the simulated clock with skip_time before they call the meter. Each test begins where no speed
 * is known yet and goes on to steady and extreme ones.
 */
#include "download/dispatcher/dispatcher_test.h"

namespace wendle {
namespace {

using speeds = dispatcher_test;

TEST_F(speeds, the_sampler_fills_pauses_with_empty_buckets) {
    pipe_speed_sampler sampler(1);
    EXPECT_EQ(sampler.speed(), unknown_speed);
    sampler.add(100, 5000, true);
    sampler.add(100, 5099, false);
    EXPECT_EQ(sampler.speed(), 2000); // one bucket
    sampler.add(200, 9000, true);
    EXPECT_EQ(sampler.speed(), 2000); // two: a start leaves the pause out
    sampler.add(100, 9200, false);
    EXPECT_EQ(sampler.speed(), 1000); // five
    sampler.advance(9600);
    EXPECT_FALSE(sampler.full()); // nine, the last from 9500
    // The same time again is enough for the tenth bucket. The 500 bytes of the last three
    // additions would be spread over one second, hence 500.
    sampler.advance(9600);
    EXPECT_TRUE(sampler.full());
    EXPECT_EQ(sampler.speed(), 500);

    // 5000 MiB is 5'242'880'000 bytes, more than an int32 can hold, so the speed has to stop at
    // the maximum instead of wrapping.
    sampler.add(5000 * MiB, 1'000'000'000'000, false);
    EXPECT_EQ(sampler.speed(), INT32_MAX);
}

TEST_F(speeds, a_pipe_has_a_speed_once_its_window_is_full) {
    pipe_speed_meter meter(5);
    meter.on_connected();
    meter.update(false);
    EXPECT_EQ(meter.current_speed(), unknown_speed);
    meter.on_data(1);
    // Longer than the window of five seconds, so 50'000 bytes give 50'000 / 5 = 10'000.
    skip_time(6000);
    meter.on_data(50'000);
    meter.update(true);
    EXPECT_TRUE(meter.speed_valid());
    EXPECT_EQ(meter.current_speed(), 10'000);

    // The recent peak outlives the first 15 seconds of silence but not the second. The overall
    // peak stays.
    for (const std::int32_t recent_peak : {10'000, 0}) {
        skip_time(15'000);
        meter.update(true);
        EXPECT_EQ(meter.current_speed(), 0);
        EXPECT_EQ(meter.recent_peak(), recent_peak);
    }
    EXPECT_EQ(meter.peak_speed(), 10'000);
}

// Feeds a task's meter as its timer does. The bytes follow the clock, so real time changes no speed.
class steady_download {
public:
    void run(std::uint64_t bytes_per_second, int periods) {
        for (; periods > 0; --periods) {
            skip_time(period);
            const std::uint64_t now = platform::tick64();
            // Uses the time that really went by since the last call. At 1'000'000 bytes per
            // second, a period takes off about 200'000'000.
            remaining -= (now - std::exchange(last_, now)) * bytes_per_second / 1000;
            meter.update(remaining);
            meter.refresh();
        }
    }

    static constexpr std::uint64_t period = 200'000;
    down_speed_calculator meter;
    std::uint64_t remaining = std::uint64_t{1} << 50;

private:
    std::uint64_t last_ = platform::tick64();
};

auto about(std::int32_t speed) {
    return testing::AllOf(testing::Gt(speed * 0.95), testing::Lt(speed * 1.05));
}

TEST_F(speeds, a_task_is_measured_by_what_remains) {
    // Like the period, these are a hundred times the defaults.
    use_settings({{"dispatch_config/down_speed_calc_sample_count", "500"},
                  {"dispatch_config/_avg_down_speed_calc_sample_count", "3000"},
                  {"dispatch_config/max_speed_tracer_time_cycle", "1500"},
                  {"dispatch_config/calc_task_speed_cycle", "150000"}});
    steady_download download;
    const down_speed_calculator& meter = download.meter;
    download.run(1'000'000, 1);
    EXPECT_EQ(meter.current_speed(), unknown_speed);
    download.run(1'000'000, 5);
    EXPECT_THAT(meter.current_speed(), about(1'000'000));
    EXPECT_EQ(meter.latest_period_speed(), unknown_speed);

    download.run(1'000'000, 10);
    download.run(100'000, 8);
    EXPECT_THAT(meter.current_speed(), about(100'000));
    EXPECT_THAT(meter.latest_period_speed(), about(100'000));
    EXPECT_GT(meter.previous_period_speed(), 800'000);
    // The last 15 periods count, 3000 seconds: (7 * 1'000'000 + 8 * 100'000) / 15 = 520'000.
    EXPECT_THAT(meter.average_speed(), about(520'000));
    // The first update has nothing to compare with, so 23 of the 24 periods count: (15 * 1'000'000
    // + 8 * 100'000) / 23 is about 687'000.
    EXPECT_THAT(meter.average_speed_since_reset(), about(687'000));

    // What remains can also grow, and that must not show up as a negative or huge speed.
    download.remaining *= 2;
    download.run(0, 3);
    EXPECT_EQ(meter.current_speed(), 0);
    download.run(3000 * MiB, 3);
    EXPECT_EQ(meter.current_speed(), INT32_MAX);
}

} // namespace
} // namespace wendle

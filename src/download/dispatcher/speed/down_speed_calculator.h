#pragma once

#include "download/dispatcher/last_tick_wrapper.h"
#include "download/dispatcher/speed/speed.h"
#include "plugin_support/base/speed_calculator.h"

namespace wendle {

// Measures a task's download speed by how fast its missing bytes get fewer.
class down_speed_calculator {
public:
    down_speed_calculator();

    // Counts the decrease since the last call as downloaded. The first call, and a rise, count nothing.
    void update(std::uint64_t remaining);
    // Computes the speeds, if `calc_task_speed_cycle` has passed since it last did or since the first update.
    void refresh();

    // Each returns the result of the last computation, or unknown_speed.
    std::int32_t current_speed() const { return current_speed_; }
    std::int32_t average_speed() const { return average_speed_; }
    // A period is `max_speed_tracer_time_cycle`. These are unknown until one and two periods have passed.
    std::int32_t latest_period_speed() const { return latest_period_speed_; }
    std::int32_t previous_period_speed() const { return previous_period_speed_; }
    // Since the first update; unknown until `speed_calc_sample_count` seconds have passed.
    std::int32_t average_speed_since_reset() const { return average_speed_since_reset_; }

private:
    // The updates of the last seconds. They come in lumps that may have begun before the window, so the bytes
    // are divided by the time that the same lumps took, not by the window's length.
    class window {
    public:
        explicit window(std::int32_t seconds);
        void add(std::uint64_t bytes, std::uint64_t milliseconds);
        std::int32_t speed();

    private:
        plugin_support::speed_calculator bytes_;
        plugin_support::speed_calculator microseconds_;
    };

    struct progress {
        std::uint64_t start_tick;
        std::uint64_t last_tick;
        std::uint64_t remaining;
        std::uint64_t downloaded;
    };

    std::optional<progress> progress_; // from the first update on
    window current_;
    window average_;
    window one_period_;
    window two_periods_;
    last_tick_wrapper cycle_;

    std::int32_t current_speed_ = unknown_speed;
    std::int32_t average_speed_ = unknown_speed;
    std::int32_t latest_period_speed_ = unknown_speed;
    std::int32_t previous_period_speed_ = unknown_speed;
    std::int32_t average_speed_since_reset_ = unknown_speed;
};

} // namespace wendle

#pragma once

#include "download/dispatcher/speed/pipe_speed_sampler.h"

namespace wendle {

// The speeds of one pipe. They change only in `update`, and are unknown_speed until they have been measured.
class pipe_speed_meter {
public:
    explicit pipe_speed_meter(std::int32_t window_seconds);

    // Begins to measure a connection that has delivered its first byte.
    void on_connected();
    void on_data(std::uint64_t bytes);
    void on_closed();
    // Keeps the time until the next data, or the next update at work, from counting as a pause.
    void stop_sampling() { sampling_ = false; }

    // Computes the speeds. `at_work` says that the pipe is connected and has an assignment.
    void update(bool at_work);

    // The speed over the sampler's window. It outlasts its connection, but is then no longer valid.
    std::int32_t current_speed() const { return current_speed_; }
    bool speed_valid() const { return speed_valid_; }
    // The speed over as much of the window as has passed, or unknown_speed.
    std::int32_t recent_speed() const { return sampler_.speed(); }
    std::int32_t peak_speed() const { return peak_speed_; }
    // The highest speed of the last 15 to 30 seconds.
    std::int32_t recent_peak() const { return std::max(previous_window_peak_, window_peak_); }
    // The average of this connection; 0 while the pipe is not at work.
    std::int32_t connect_avg_speed() const { return connect_avg_speed_; }

    // Returns the bytes of all connections.
    std::uint64_t received_bytes() const { return received_bytes_; }
    // Returns the milliseconds since the last on_connected.
    std::uint64_t connected_duration() const;

private:
    void update_peaks(std::uint64_t now);

    pipe_speed_sampler sampler_;
    bool sampling_ = false;
    std::int32_t current_speed_ = unknown_speed;
    bool speed_valid_ = false;

    std::int32_t peak_speed_ = unknown_speed;
    std::int32_t window_peak_ = unknown_speed;
    std::int32_t previous_window_peak_ = unknown_speed;
    std::uint64_t window_start_;

    std::uint64_t received_bytes_ = 0;
    std::uint64_t connection_start_; // tick
    std::uint64_t connection_bytes_ = 0;
    std::int32_t connect_avg_speed_ = unknown_speed;
};

} // namespace wendle

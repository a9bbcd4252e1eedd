/*
 * Turns the bytes that a pipe reports into its current, peak and average speeds. Connection events
 * and data only feed the sampler and the counters, and `update` derives the speeds from them. The
 * flag `sampling_` links the two: while it is clear, the next sample starts afresh and the gap
 * before it is not taken for a pause.
 */
#include "download/dispatcher/speed/pipe_speed_meter.h"

#include "platform/threads/clock.h"

namespace wendle {
namespace {

constexpr std::uint64_t peak_window = 15'000; // ms

} // namespace

pipe_speed_meter::pipe_speed_meter(std::int32_t window_seconds)
    : sampler_(window_seconds), window_start_(platform::tick64()), connection_start_(window_start_) {}

void pipe_speed_meter::on_connected() {
    connection_start_ = platform::tick64();
    connection_bytes_ = 0;
}

void pipe_speed_meter::on_data(std::uint64_t bytes) {
    sampler_.add(bytes, platform::tick64(), !sampling_);
    sampling_ = true;
    received_bytes_ += bytes;
    connection_bytes_ += bytes;
}

void pipe_speed_meter::on_closed() {
    sampling_ = speed_valid_ = false;
    connection_bytes_ = 0;
}

void pipe_speed_meter::update(bool at_work) {
    connect_avg_speed_ = 0;
    if (!at_work) return stop_sampling();

    const std::uint64_t now = platform::tick64();
    // Without this empty sample, `advance` would fill the time since sampling stopped with empty
    // buckets and drag the speed down.
    if (!sampling_) sampler_.add(0, now, true);
    sampling_ = true;
    sampler_.advance(now);
    if (sampler_.full()) {
        current_speed_ = sampler_.speed();
        speed_valid_ = true;
    }
    update_peaks(now);
    connect_avg_speed_ = std::max(speed_of(connection_bytes_, connected_duration()), 0);
}

std::uint64_t pipe_speed_meter::connected_duration() const {
    return platform::tick64() - connection_start_;
}

void pipe_speed_meter::update_peaks(std::uint64_t now) {
    // However late the update, the windows shift by just one, so an old peak can last longer.
    if (now - window_start_ >= peak_window) {
        previous_window_peak_ = window_peak_;
        window_peak_ = unknown_speed;
        window_start_ = now;
    }
    window_peak_ = std::max(window_peak_, current_speed_);
    peak_speed_ = std::max(peak_speed_, current_speed_);
}

} // namespace wendle

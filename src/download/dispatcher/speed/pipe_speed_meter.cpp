#include "download/dispatcher/speed/pipe_speed_meter.h"

#include "download/dispatcher/dispatch_config.h"
#include "platform/threads/clock.h"

namespace wendle {
namespace {

constexpr std::uint64_t peak_window = 15'000; // ms

} // namespace

pipe_speed_meter::tally::tally() : start(platform::tick64()) {}

std::uint64_t pipe_speed_meter::tally::duration() const {
    return platform::tick64() - start;
}

pipe_speed_meter::pipe_speed_meter(std::int32_t window_seconds)
    : sampler_(window_seconds), window_start_(platform::tick64()) {}

void pipe_speed_meter::on_connected() {
    connection_ = reset_.received = {};
}

void pipe_speed_meter::on_data(std::uint64_t bytes) {
    sampler_.add(bytes, platform::tick64(), !sampling_);
    sampling_ = true;
    lifetime_.bytes += bytes;
    connection_.bytes += bytes;
    reset_.received.bytes += bytes;
}

void pipe_speed_meter::on_closed() {
    sampling_ = speed_valid_ = false;
    connection_.bytes = reset_.received.bytes = 0;
}

void pipe_speed_meter::update(bool at_work) {
    reset_.speed = unknown_speed;
    connect_avg_speed_ = 0;
    if (!at_work) return stop_sampling();

    const std::uint64_t now = platform::tick64();
    if (!sampling_) sampler_.add(0, now, true);
    sampling_ = true;
    sampler_.advance(now);
    if (sampler_.full()) {
        current_speed_ = sampler_.speed();
        speed_valid_ = true;
    }
    update_peaks(now);
    connect_avg_speed_ = std::max(speed_of(connection_.bytes, connection_.duration()), 0);
    update_reset_speed();
}

std::int32_t pipe_speed_meter::lifetime_avg_speed() const {
    const std::uint64_t seconds = lifetime_.duration() / 1000;
    return seconds == 0 ? 0 : to_speed(lifetime_.bytes / seconds);
}

void pipe_speed_meter::update_peaks(std::uint64_t now) {
    if (now - window_start_ >= peak_window) {
        previous_window_peak_ = window_peak_;
        window_peak_ = unknown_speed;
        window_start_ = now;
    }
    window_peak_ = std::max(window_peak_, current_speed_);
    peak_speed_ = std::max(peak_speed_, current_speed_);
}

void pipe_speed_meter::update_reset_speed() {
    const auto duration = static_cast<std::int64_t>(reset_.received.duration());
    if (duration <= dispatch_config::instance().speed_calc_sample_count * std::int64_t{1000}) return;
    reset_.speed = speed_of(reset_.received.bytes, duration);
    reset_.max = std::max(reset_.max, reset_.speed);
    reset_.min = reset_.min == unknown_speed ? reset_.speed : std::min(reset_.min, reset_.speed);
}

} // namespace wendle

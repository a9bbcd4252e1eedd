/*
 * Derives download speeds from how the count of remaining bytes shrinks. update() feeds each step
 * and the time it took into four windows of different length, and refresh() turns them into
 * published figures when its cycle is due. The first update() only sets the baseline, and until
 * then refresh() does nothing.
 */
#include "download/dispatcher/speed/down_speed_calculator.h"

#include "download/dispatcher/dispatch_config.h"

namespace wendle {
namespace {

constexpr std::uint32_t slot_length = 1000; // ms

// Adds an amount that may not fit the calculator's 32 bits.
void add_to(plugin_support::speed_calculator& calculator, std::uint64_t amount) {
    constexpr std::uint64_t most = std::uint64_t{1} << 40; // beyond every speed; bounds the loop
    // Adds in pieces of at most UINT32_MAX. The largest amount, 2^40, takes 256 rounds and leaves
    // 256 bytes for the last call.
    for (amount = std::min(amount, most); amount > UINT32_MAX; amount -= UINT32_MAX)
        calculator.add_bytes(UINT32_MAX);
    calculator.add_bytes(static_cast<std::uint32_t>(amount));
}

} // namespace

// A count below 1 is raised to 1, so that the window spans at least one slot.
down_speed_calculator::window::window(std::int32_t seconds)
    : bytes_(std::max(seconds, 1), slot_length), microseconds_(bytes_) {}

void down_speed_calculator::window::add(std::uint64_t bytes, std::uint64_t milliseconds) {
    add_to(bytes_, bytes);
    add_to(microseconds_, milliseconds * 1000);
}

std::int32_t down_speed_calculator::window::speed() {
    // Both calculators cover the same window, so its length cancels out. The factor of 1000 makes
    // up for time being kept in microseconds, where speed_of() is otherwise given milliseconds.
    return std::max(speed_of(bytes_.get_speed() * 1000, microseconds_.get_speed()), 0);
}

down_speed_calculator::down_speed_calculator()
    : current_(dispatch_config::instance().down_speed_calc_sample_count),
      average_(dispatch_config::instance().avg_down_speed_calc_sample_count),
      one_period_(dispatch_config::instance().max_speed_tracer_time_cycle / 1000),
      two_periods_(dispatch_config::instance().max_speed_tracer_time_cycle / 1000 * 2),
      cycle_(dispatch_config::instance().calc_task_speed_cycle) {}

void down_speed_calculator::update(std::uint64_t remaining) {
    const std::uint64_t now = platform::tick64();
    if (!progress_) {
        progress_ = {.start_tick = now, .last_tick = now, .remaining = remaining, .downloaded = 0};
        cycle_.touch();
        return;
    }
    // If the remainder has grown, say from 1000 to 1200, this counts 0 bytes instead of wrapping,
    // and 1200 becomes the new baseline.
    const std::uint64_t bytes = progress_->remaining - std::min(remaining, progress_->remaining);
    for (window* each : {&current_, &average_, &one_period_, &two_periods_})
        each->add(bytes, now - progress_->last_tick);
    progress_->last_tick = now;
    progress_->remaining = remaining;
    progress_->downloaded += bytes;
}

void down_speed_calculator::refresh() {
    if (!progress_ || !cycle_.due()) return;
    cycle_.touch();
    current_speed_ = current_.speed();
    average_speed_ = average_.speed();

    const dispatch_config& config = dispatch_config::instance();
    const auto measured = static_cast<std::int64_t>(progress_->last_tick - progress_->start_tick);
    // The period figures stay as they were until a full period, or two for the previous one, has
    // been measured.
    if (measured >= config.max_speed_tracer_time_cycle) latest_period_speed_ = one_period_.speed();
    // Twice the mean of both periods less the latest gives the one before: with 300 and 400, that
    // is 200. It is held at 0 because the windows may not match exactly.
    if (measured / 2 >= config.max_speed_tracer_time_cycle)
        previous_period_speed_ = to_speed(
            std::max<std::int64_t>(std::int64_t{2} * two_periods_.speed() - latest_period_speed_, 0));
    if (measured / 1000 >= config.speed_calc_sample_count)
        average_speed_since_reset_ = speed_of(progress_->downloaded, measured);
}

} // namespace wendle

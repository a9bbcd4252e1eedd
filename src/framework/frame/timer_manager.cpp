#include "framework/frame/timer_manager.h"

#include "platform/threads/clock.h"
#include "platform/threads/wait.h"

namespace framework {

void timer_manager::set_timer(timeout_handler& timer, std::uint32_t milliseconds, bool repeat) {
    vorhelm_assert(milliseconds < max_milliseconds);
    kill_timer(timer);
    const std::uint64_t due = platform::tick64() + milliseconds;
    // Most timers, such as receive timeouts, have the same interval as the previous ones. The new one then
    // belongs at the end, and the hint saves the search.
    if (spare_) {
        spare_.key() = due;
        spare_.mapped() = &timer;
        timer.entry_ = queue_.insert(queue_.end(), std::move(spare_));
    } else {
        timer.entry_ = queue_.emplace_hint(queue_.end(), due, &timer);
    }
    timer.armed_ = true;
    timer.interval_ = repeat ? milliseconds : 0;
    if (alarm_) alarm_->wake_by(due);
}

void timer_manager::kill_timer(timeout_handler& timer) {
    if (!timer.armed_) return;
    spare_ = queue_.extract(timer.entry_);
    timer.armed_ = false;
}

std::uint32_t timer_manager::fire_first() {
    if (queue_.empty()) return platform::infinite;
    const std::uint64_t now = platform::tick64();
    const auto [due, timer] = *queue_.begin();
    if (due > now) return static_cast<std::uint32_t>(due - now);
    kill_timer(*timer);
    if (timer->interval_ != 0) set_timer(*timer, timer->interval_, true);
    timer->on_timeout();
    return 0;
}

std::optional<std::uint64_t> timer_manager::first_due() const {
    if (queue_.empty()) return std::nullopt;
    return queue_.begin()->first;
}

void timer_manager::disarm_all() {
    for (const auto& [due, timer] : queue_) timer->armed_ = false;
    queue_.clear();
}

} // namespace framework

/*
 * Runs the cycles that retry connections for all tasks. The timer and dispatch_now both lead to
 * dispatch, which polls the network condition, sums the speeds, and then chooses and opens pipes.
 * Choosing walks tasks_ without the lock, so the list must stay unchanged in that phase; opening
 * works on its own lists of pipes and lets tasks come and go. The figures gathered at the start of
 * a cycle also answer may_add_connection until the next one.
 */
#include "download/dispatcher/global/global_dispatcher.h"

#include "download/dispatcher/task_dispatcher.h"
#include "platform/debug_text.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/host_access/setting.h"

#include <memory>

namespace wendle {

using plugin_support::module_setting;
using plugin_support::scoped_lock;

namespace {

constexpr std::uint32_t cycle_timer = 0;
constexpr std::uint32_t max_speed_limit = 0x4000'0000;

std::unique_ptr<global_dispatcher> only_instance;

std::uint32_t read_setting(std::string_view key, std::int32_t fallback, std::int32_t max) {
    return static_cast<std::uint32_t>(
        std::clamp(module_setting.get_int("global_dispatcher", key, fallback), 1, max));
}

} // namespace

global_dispatcher& global_dispatcher::instance() {
    // The frame must exist before the first call, because the constructor starts a timer.
    debug_assert(only_instance || plugin_support::module_frame);
    if (!only_instance) only_instance.reset(new global_dispatcher);
    return *only_instance;
}

void global_dispatcher::destroy_instance() {
    debug_assert(!only_instance || only_instance->tasks_.empty());
    only_instance.reset();
}

global_dispatcher::global_dispatcher()
    : connect_dispatch_interval_(
          read_setting("connect_dispatch_interval", 2000, plugin_support::MAX_TIMER_MILLISECOND)),
      max_open_count_each_task_(read_setting("max_open_count_each_task", 10, INT32_MAX)),
      download_speed_limit_(
          static_cast<std::uint32_t>(module_setting.get_int("env", "user_download_speed_limit", -1))) {
    set_connection_optimization(module_setting.get_int("env", "enable_connection_optimization", 0));
    // Without the timer the object still works, but cycles then run only when dispatch_now is
    // called.
    if (failed(set_timer(cycle_timer, connect_dispatch_interval_, true)))
        platform::write_debug_text("the dispatcher has no timer, so failed connections may not be retried");
}

void global_dispatcher::add_task(task_dispatcher* task) {
    debug_assert(phase_ != cycle_phase::choosing);
    // The frame thread reads tasks_ without this lock. It is taken for set_download_speed_limit,
    // which may be walking the list on another thread.
    const scoped_lock guard(tasks_lock_);
    tasks_.push_back(task);
}

void global_dispatcher::remove_task(task_dispatcher* task) {
    debug_assert(phase_ != cycle_phase::choosing);
    const scoped_lock guard(tasks_lock_);
    std::erase(tasks_, task);
}

void global_dispatcher::set_download_speed_limit(std::int32_t limit) {
    auto bounded = static_cast<std::uint32_t>(limit);
    // A limit of 0 becomes 1. Negative values other than -1 are huge as unsigned numbers, so they
    // end at max_speed_limit.
    if (bounded != ISpeedLimit::unlimited) bounded = std::clamp(bounded, 1u, max_speed_limit);
    // Storing and passing on the limit under one lock keeps two concurrent calls from leaving the
    // tasks with a different value than the field.
    const scoped_lock guard(tasks_lock_);
    download_speed_limit_ = bounded;
    for (task_dispatcher* task : tasks_) task->set_speed_limit(static_cast<std::int32_t>(bounded));
}

void global_dispatcher::on_timeout(std::uint32_t) {
    dispatch();
}

void global_dispatcher::dispatch_now(bool force) {
    constexpr std::uint64_t min_pause = 100; // ms
    constexpr std::uint64_t max_load_percent = 5;

    if (!force && last_cycle_) {
        const std::uint64_t pause = platform::tick64() - last_cycle_->end;
        const std::uint64_t work = last_cycle_->duration;
        // After a cycle of 10 ms the pause must reach 190 ms: 10 * 100 = 1000 is then no longer
        // more than (10 + 190) * 5 = 1000.
        const bool too_soon = pause <= min_pause || work * 100 > (work + pause) * max_load_percent;
        // However long the last cycle took, a pause as long as the timer's interval lets the
        // request through.
        if (too_soon && pause < connect_dispatch_interval_) return;
    }
    dispatch();
}

void global_dispatcher::dispatch() {
    // Drops a request that arrives while a cycle is running, for instance from a pipe being
    // opened.
    if (phase_ != cycle_phase::none) return;
    const std::uint64_t start = platform::tick64();
    if (enable_connection_optimization_) network_.poll();
    gather_figures();

    phase_ = cycle_phase::choosing;
    // Running out of memory comes back as a failed result, so phase_ is reset and later cycles are
    // not blocked.
    const HRESULT result = platform::catch_bad_alloc([this] { open_due_pipes(); });
    phase_ = cycle_phase::none;
    if (failed(result))
        platform::write_debug_text("no memory to retry connections; they wait for the next cycle");

    const std::uint64_t end = platform::tick64();
    last_cycle_ = {.end = end, .duration = end - start};
}

void global_dispatcher::gather_figures() {
    constexpr std::uint64_t limited_percent = 90;

    const std::int32_t total = std::max(sum_of(&task_dispatcher::current_speed), 0);
    total_download_speed_ = total;
    bandwidth_.record_peak(total);

    // Taking the higher of the current and average speeds keeps a short dip from ending the
    // limited state. With a limit of 1000, a speed of 900 is enough: 900 * 100 = 1000 * 90.
    const auto speed = static_cast<std::uint64_t>(std::max(total, sum_of(&task_dispatcher::average_speed)));
    const std::uint32_t limit = effective_download_limit();
    speed_limited_ = limit != ISpeedLimit::unlimited && speed * 100 >= limit * limited_percent;
    if (speed_limited_) network_.clear_flags(); // it is the limit that slows us, not the network
}

void global_dispatcher::open_due_pipes() {
    // All are chosen before the first is opened, which may destroy any task.
    const std::size_t limit = open_limit_per_task();
    peer_budget peers = make_peer_budget();
    pipe_wrappers chosen;
    pipe_wrappers surplus;
    for (task_dispatcher* task : tasks_) {
        pipe_wrappers due = task->get_due_pipes();
        // Only a list that the limit will cut is sorted, best score first; a shorter one keeps the
        // task's own order.
        if (due.size() > limit)
            std::ranges::stable_sort(due, std::greater{}, [](const auto& pipe) { return pipe->score(); });
        peers.choose_due(due, limit);
        chosen.insert(chosen.end(), due.begin(), due.end());
        std::ranges::move(peers.choose_surplus(*task), std::back_inserter(surplus));
    }
    phase_ = cycle_phase::opening;
    for (const auto& pipe : chosen)
        if (pipe->is_due()) pipe->open();
    for (const auto& pipe : surplus) pipe->close_surplus();
}

peer_budget global_dispatcher::make_peer_budget() {
    const std::uint32_t limit = limits_.get_global_udt_connection_limit();
    if (!enable_connection_optimization_ || limit == connection_limits::unlimited) return {};
    // The ranking is refreshed only if there is a limit to keep, and at most once per interval of
    // its own clock.
    reservation_.refresh(tasks_);
    return {tasks_, limit};
}

bool global_dispatcher::has_room_for_peer() const {
    const std::uint32_t limit = limits_.get_global_udt_connection_limit();
    if (limit == connection_limits::unlimited) return true;
    std::size_t connected = 0;
    for (const task_dispatcher* task : tasks_) connected += connected_udp_peers(*task).size();
    return connected < limit;
}

bool global_dispatcher::may_add_connection() {
    if (!enable_connection_optimization_) return true;
    if (speed_limited_ || network_.network_severe()) return false;
    const std::uint64_t now = platform::tick64();
    // In moderate congestion connections are spaced by lan_delay, counted from the last one
    // granted: four congested samples make that 2000 ms. A refusal does not restart the wait.
    if (network_.network_moderate() && now - last_added_connection_ < network_.lan_delay()) return false;
    last_added_connection_ = now;
    return true;
}

std::uint32_t global_dispatcher::effective_download_limit() const {
    std::uint32_t host_limit = ISpeedLimit::unlimited;
    // If the host cannot tell its limit, the user's applies alone.
    if (download_limit_holder && failed(download_limit_holder->GetLimit(&host_limit)))
        return download_speed_limit_;
    return std::min<std::uint32_t>(host_limit, download_speed_limit_);
}

std::size_t global_dispatcher::open_limit_per_task() const {
    // Fewer tasks than usual may each open more.
    constexpr std::size_t usual_tasks = 3;
    constexpr std::size_t bonus_per_absent_task = 10;
    // With the default of 10, one task may open 10 + 10 * 2 = 30 pipes, two may open 20 each, and
    // three or more 10 each.
    return max_open_count_each_task_ +
           bonus_per_absent_task * (usual_tasks - std::min(tasks_.size(), usual_tasks));
}

std::int32_t global_dispatcher::sum_of(std::int32_t (task_dispatcher::*speed)() const) const {
    // The optional tells "no speed known" from a sum of 0: speeds of 300, -1 and 200 give 500, but
    // -1 alone gives -1.
    std::optional<std::uint64_t> sum;
    for (const task_dispatcher* task : tasks_)
        if (const std::int32_t part = (task->*speed)(); part != unknown_speed)
            sum = sum.value_or(0) + static_cast<std::uint64_t>(part);
    return sum ? to_speed(*sum) : unknown_speed;
}

std::int32_t global_dispatcher::get_latest_period_speed() const {
    return sum_of(&task_dispatcher::latest_period_speed);
}

std::int32_t global_dispatcher::get_average_speed() const {
    return sum_of(&task_dispatcher::average_speed_since_reset);
}

speed_trend global_dispatcher::get_speed_trend() {
    // Calls made before the clock is due again get the stored trend, so frequent callers do not
    // cause new sums.
    if (trend_clock_.due()) {
        trend_clock_.touch();
        speed_trend_ =
            trend_between(sum_of(&task_dispatcher::previous_period_speed), get_latest_period_speed());
    }
    return speed_trend_;
}

} // namespace wendle

#include "download/tasks/task/task_control.h"

#include "plugin_support/base/assertion.h"

namespace ferrant {

HRESULT task_control::start() {
    request_lock lock(lock_);
    if (state_ == run_state::started) return E_UNEXPECTED;
    if (state_ == run_state::stopped) return request_restart(lock);
    return request_run(lock, run_state::started, [this, params = start_params_] {
        if (parameters_.is_prev_download)
            engine_->continue_prev_download(params);
        else
            engine_->on_start();
    });
}

HRESULT task_control::restart() {
    request_lock lock(lock_);
    return request_restart(lock);
}

HRESULT task_control::request_restart(request_lock& lock) {
    if (!gate_.in_frame_thread() &&
        platform::wait(info_.stop_event.get(), 0) != platform::wait_status::signalled)
        return E_FAIL;
    return request_run(lock, run_state::started, [this] { engine_->restart(); });
}

HRESULT task_control::resume() {
    request_lock lock(lock_);
    if (state_ != run_state::never_started) return S_OK;
    return request_run(lock, state_, [this] {
        if (parameters_.is_prev_download) engine_->on_start();
    });
}

HRESULT task_control::request_run(request_lock& lock, run_state next, request begin) {
    if (!gate_.is_open()) return E_FAIL;
    const run_state before = std::exchange(state_, next);
    // Already now, so that the caller can wait for the event as soon as this returns.
    if (next == run_state::started) platform::reset_event(info_.stop_event.get());
    const bool accepted = submit(lock, [this, begin = std::move(begin)] {
        run_ = {&task_, holder()};
        was_stop_last_ = false;
        begin();
        release_run_if_at_rest();
    });
    if (accepted) return S_OK;
    state_ = before; // the gate has closed meanwhile
    platform::set_event(info_.stop_event.get());
    return E_FAIL;
}

HRESULT task_control::stop() {
    request_lock lock(lock_);
    if (state_ == run_state::stopped) return E_UNEXPECTED;
    note_stop();
    const auto waiter = std::make_shared<std::promise<void>>();
    const std::future<void> ended = waiter->get_future();
    const bool accepted = submit(lock, [this, waiter] { stop_engine(waiter); });
    if (lock) lock.unlock();
    if (!accepted)
        gate_.call([] {}); // returns when the gate's close has ended every run
    else if (!gate_.in_frame_thread())
        ended.wait();
    return S_OK;
}

HRESULT task_control::stop_async() {
    const request_lock lock(lock_);
    note_stop();
    enqueue([this] { stop_engine(nullptr); }); // if it is refused, the gate's close ends the run
    return S_OK;
}

void task_control::note_stop() {
    if (state_ == run_state::started) state_ = run_state::stopped;
}

// Runs the request at once, with the lock released, if that keeps the order; otherwise queues it. Returns
// false if the gate is closed.
bool task_control::submit(request_lock& lock, request action) {
    if (!gate_.in_frame_thread() || !gate_.is_open() || queued_requests_ != 0)
        return enqueue(std::move(action));
    const references kept{&task_, holder_};
    lock.unlock();
    action();
    return true;
}

// Call it under the lock.
bool task_control::enqueue(request action) {
    const bool accepted = gate_.post([this, action = std::move(action), kept = references{&task_, holder_}] {
        {
            const std::scoped_lock guard(lock_);
            --queued_requests_;
        }
        action();
    });
    if (accepted) ++queued_requests_;
    return accepted;
}

void task_control::stop_engine(std::shared_ptr<std::promise<void>> waiter) {
    if (waiter) stop_waiters_.push_back(std::move(waiter));
    was_stop_last_ = true;
    if (engine_->is_active())
        engine_->on_stop();
    else
        release_waiters();
}

void task_control::release_waiters() {
    for (const auto& waiter : std::exchange(stop_waiters_, {})) waiter->set_value();
}

void task_control::release_run_if_at_rest() {
    if (engine_ && engine_->is_active()) return;
    debug_assert(stop_waiters_.empty());
    std::exchange(run_, {});
}

void task_control::set_start_params(continue_record params) {
    const std::scoped_lock guard(lock_);
    start_params_ = std::move(params);
}

void task_control::set_holder(IP2spEvents* holder) {
    const std::scoped_lock guard(lock_);
    holder_ = holder;
}

com_ptr<IP2spEvents> task_control::holder() const {
    const std::scoped_lock guard(lock_);
    return holder_;
}

void task_control::on_started() {
    debug_assert(!is_announced_);
    is_announced_ = true;
    if (const auto receiver = holder()) receiver->OnTaskStarted(&task_);
}

// Waiters go first: they may hold a lock that a sink needs.
void task_control::on_ended(exit_type type) {
    const com_ptr<IP2spTask> alive = run_.task;
    // A stop also covers the run of a restart that was asked for before it.
    if (!was_stop_last_ || !engine_ || !engine_->is_active()) release_waiters();
    if (const auto receiver = holder(); std::exchange(is_announced_, false) && receiver)
        receiver->OnTaskEvent(&task_, type);
    release_run_if_at_rest();
}

void task_control::on_engine_gone(exit_type type) {
    if (!run_.task) return;
    info_.state = static_cast<result_state>(type);
    platform::set_event(info_.stop_event.get());
    on_ended(type);
}

} // namespace ferrant

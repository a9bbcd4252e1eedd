#include "download/tasks/task/frame_gate.h"

#include "plugin_support/base/assertion.h"

namespace ferrant {

bool frame_gate::is_open() const {
    const std::scoped_lock guard(queue_lock_);
    return is_open_;
}

bool frame_gate::post(std::function<void()> action) {
    const std::scoped_lock guard(queue_lock_);
    if (!is_open_) return false;
    // The sink is registered while the gate is open, so only memory can be lacking.
    if (failed(post_message(0, 0, 0))) throw std::bad_alloc();
    queue_.push_back(std::move(action));
    return true;
}

void frame_gate::add(client& added) {
    debug_assert(in_frame_thread() && is_open());
    clients_.insert(&added);
}

void frame_gate::remove(client& removed) {
    debug_assert(in_frame_thread() || !is_open());
    clients_.erase(&removed);
}

// Returns false if nothing is queued.
bool frame_gate::run_next() {
    std::function<void()> action;
    {
        const std::scoped_lock guard(queue_lock_);
        if (queue_.empty()) return false;
        action = std::move(queue_.front());
        queue_.pop_front();
    }
    action();
    return true;
}

void frame_gate::close() {
    debug_assert(in_frame_thread());
    const plugin_support::scoped_lock closing(closed_lock_);
    {
        const std::scoped_lock guard(queue_lock_);
        is_open_ = false;
    }
    asyn_message_handler::close();
    while (run_next()) {
    }
    // One client's notice may destroy others.
    while (!clients_.empty()) clients_.extract(clients_.begin()).value()->on_gate_closed();
}

} // namespace ferrant

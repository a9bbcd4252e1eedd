#include "sync_engine/base/background_worker.h"

#include "plugin_support/framework_client/frame_thread.h"

namespace halvesta {

background_worker::~background_worker() {
    {
        const std::lock_guard guard(queue_lock_);
        queue_.clear();
    }
    stop_and_wait();
}

void background_worker::add(std::weak_ptr<const void> token, job added) {
    debug_assert(plugin_support::in_frame_thread());
    {
        const std::lock_guard guard(queue_lock_);
        queue_.push_back({std::move(token), std::move(added)});
    }
    platform::set_event(queued_event_.get());
    if (is_finished() && !start()) process_all(); // slow, but it works without another thread
}

void background_worker::run() {
    const platform::handle wake[] = {stop_event(), queued_event_.get()};
    while (platform::wait_any(wake).index != 0) process_all();
}

void background_worker::process_all() {
    while (std::optional<entry> next = take_next()) process(std::move(*next));
}

std::optional<background_worker::entry> background_worker::take_next() {
    const std::lock_guard guard(queue_lock_);
    if (queue_.empty()) return std::nullopt;
    entry next = std::move(queue_.front());
    queue_.pop_front();
    return next;
}

void background_worker::process(entry next) const {
    if (next.token.expired()) return;
    reports_.post([token = next.token, report = next.work()] {
        if (!token.expired()) report();
    });
}

} // namespace halvesta

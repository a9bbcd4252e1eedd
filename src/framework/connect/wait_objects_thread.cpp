#include "framework/connect/wait_objects_thread.h"

#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace framework {
namespace {

constexpr std::size_t max_events = 61; // wait_any takes 64 objects, two of which are the thread's own

} // namespace

bool wait_objects_thread::is_full() const {
    const std::scoped_lock guard(lock_);
    return events_.size() >= max_events;
}

void wait_objects_thread::add(platform::handle event, std::int64_t priority) {
    {
        const std::scoped_lock guard(lock_);
        debug_assert(events_.size() < max_events); // or every wait would fail
        const auto place =
            std::ranges::upper_bound(events_, priority, std::greater(), &waited_event::priority);
        events_.insert(place, {event, priority});
    }
    platform::set_event(changed_.get());
}

void wait_objects_thread::remove(platform::handle event) {
    {
        const std::scoped_lock guard(lock_);
        std::erase_if(events_, [=](const waited_event& waited) { return waited.event == event; });
    }
    platform::set_event(changed_.get());
}

void wait_objects_thread::move_to_back(platform::handle event) {
    {
        const std::scoped_lock guard(lock_);
        std::erase_if(events_, [=](const waited_event& waited) { return waited.event == event; });
        events_.push_back({event, 0});
    }
    platform::set_event(changed_.get());
}

std::vector<platform::handle> wait_objects_thread::objects() const {
    std::vector objects{stop_event(), changed_.get()};
    const std::scoped_lock guard(lock_);
    for (const waited_event& waited : events_) objects.push_back(waited.event);
    return objects;
}

// A wait fails if one of its events was just closed. That event has been removed by then, so retry.
void wait_objects_thread::run() {
    for (;;) {
        const std::vector<platform::handle> waited = objects();
        const platform::wait_result woken = platform::wait_any(waited);
        if (woken.status != platform::wait_status::signalled || woken.index == 1) continue;
        if (woken.index == 0) return;
        notify_.on_event(waited[woken.index]);
    }
}

} // namespace framework

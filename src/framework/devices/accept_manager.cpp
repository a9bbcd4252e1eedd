#include "framework/devices/accept_manager.h"

#include "framework/devices/asyn_io_operation.h"
#include "platform/error.h"
#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace framework {

bool accept_manager::start() {
    return thread_.emplace(static_cast<i_wait_objects_thread_notify&>(*this)).start();
}

void accept_manager::stop() {
    {
        const std::scoped_lock guard(lock_);
        abort_requests(std::nullopt);
    }
    thread_.reset(); // outside the lock, which the thread may be waiting for
}

void accept_manager::add_request(asyn_io_operation& record, platform::handle listener) {
    const std::scoped_lock guard(lock_);
    debug_assert(thread_);
    debug_assert(queued_.empty() || accepting_.size() == max_accepting);
    queued_.push_back({record, listener, {}});
    admit_requests();
}

void accept_manager::cancel(platform::handle listener) {
    const std::scoped_lock guard(lock_);
    abort_requests(listener);
    admit_requests();
}

void accept_manager::on_event(platform::handle event) {
    const std::scoped_lock guard(lock_);
    const auto woken = std::ranges::find(accepting_, event, [](const request& it) { return it.event.get(); });
    if (woken == accepting_.end()) return; // cancelled meanwhile
    try_accept(woken);
    admit_requests();
}

void accept_manager::admit_requests() {
    while (!queued_.empty() && accepting_.size() < max_accepting) {
        const auto next = queued_.begin();
        accepting_.splice(accepting_.end(), queued_, next);
        next->event = platform::create_event(platform::reset::automatic);
        if (next->event &&
            platform::bind_event(next->listener, next->event.get(), platform::socket_incoming)) {
            thread_->add(next->event.get(), 0);
            try_accept(next);
        } else {
            finish_accept(accepting_, next, platform::last_error());
        }
    }
}

// The accept goes on waiting if there is no connection, also when a later accept took the one that woke it.
void accept_manager::try_accept(request_list::iterator accept) {
    if (auto connection = platform::accept(accept->listener)) {
        accept->record.accepted = std::move(*connection);
        finish_accept(accepting_, accept, platform::no_error);
    } else if (platform::last_error() != platform::socket_would_block) {
        finish_accept(accepting_, accept, platform::last_error());
    }
}

void accept_manager::finish_accept(request_list& from, request_list::iterator accept, std::uint32_t error) {
    asyn_io_operation& record = accept->record;
    if (accept->event) thread_->remove(accept->event.get());
    from.erase(accept);
    record.set_result(error, 0);
    record.post();
}

void accept_manager::abort_requests(std::optional<platform::handle> listener) {
    for (request_list* const list : {&accepting_, &queued_}) {
        for (auto next = list->begin(); next != list->end();) {
            const auto accept = next++;
            if (!listener || accept->listener == listener)
                finish_accept(*list, accept, platform::operation_aborted);
        }
    }
}

} // namespace framework

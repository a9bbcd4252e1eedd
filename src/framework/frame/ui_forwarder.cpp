#include "framework/frame/ui_forwarder.h"

#include "platform/threads/clock.h"
#include "platform/threads/message_queue.h"
#include "plugin_support/base/assertion.h"

namespace framework {

ui_forwarder::~ui_forwarder() {
    for (completion* const undelivered : forwarded_) undelivered->abandon();
}

bool ui_forwarder::start() {
    ui_queue_ = platform::current_message_queue();
    if (ui_queue_ == platform::handle::none || !thread::start()) return false;
    timers_.set_alarm(this);
    return true;
}

void ui_forwarder::resume() {
    const std::scoped_lock guard(lock_);
    ui_busy_ = false;
    post_if_there_is_work();
}

void ui_forwarder::stop() {
    vorhelm_assert(!delivering_);
    timers_.set_alarm(nullptr);
    {
        const std::scoped_lock guard(lock_);
        stopping_ = true;
        wake_forwarder();
    }
    platform::wait(handle());
    platform::discard_messages(this);
}

// Delivers one batch, so that the thread's other messages get their turn. As in the frame's own loop, at most
// one timer fires before each completion.
void ui_forwarder::deliver() {
    std::deque<completion*> batch;
    {
        const std::scoped_lock guard(lock_);
        batch.swap(forwarded_);
        if (timer_due_ <= platform::tick64()) timer_due_ = never;
    }
    debug_assert(!delivering_); // callbacks never nest
    delivering_ = true;
    if (batch.empty()) timers_.fire_first();
    for (completion* const finished : batch) {
        timers_.fire_first();
        finished->complete();
    }
    delivering_ = false;
    if (const auto due = timers_.first_due()) wake_by(*due);
    resume();
}

void ui_forwarder::wake_by(std::uint64_t due) {
    const std::scoped_lock guard(lock_);
    if (due >= timer_due_) return;
    timer_due_ = due;
    wake_forwarder();
}

void ui_forwarder::run() {
    for (std::uint32_t wait = platform::infinite;;) {
        platform::io_request* const taken = queue_.take(wait);
        const std::scoped_lock guard(lock_);
        if (taken == &wake_) {
            wake_posted_ = false;
            if (stopping_) return;
        } else if (taken) {
            forwarded_.push_back(static_cast<completion*>(taken));
        }
        wait = time_to_wait(); // first, or a timer could become due between the two calls and be missed
        post_if_there_is_work();
    }
}

void ui_forwarder::wake_forwarder() {
    if (!std::exchange(wake_posted_, true)) queue_.post(wake_);
}

void ui_forwarder::post_if_there_is_work() {
    if (ui_busy_ || (forwarded_.empty() && timer_due_ > platform::tick64())) return;
    ui_busy_ = true;
    platform::post_message(ui_queue_, this, [this] { deliver(); });
}

// A timer that is already due is left to the UI thread, which reports the next one when it has fired.
std::uint32_t ui_forwarder::time_to_wait() const {
    const std::uint64_t now = platform::tick64();
    if (timer_due_ == never || timer_due_ <= now) return platform::infinite;
    return static_cast<std::uint32_t>(timer_due_ - now);
}

} // namespace framework

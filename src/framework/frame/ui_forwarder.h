#pragma once

#include "framework/frame/asyn_io_manager.h"

#include <deque>
#include <limits>
#include <mutex>

namespace framework {

// The frame's loop in UI mode. The UI thread waits for its own message queue, so a second thread waits for
// the completion queue and for the next timer, and posts the UI thread a message when there is work.
//
// At most one such message is queued or running. Callbacks therefore never nest, even if one of them
// dispatches messages itself. All public functions are for the UI thread, which is the one that creates it.
class ui_forwarder final : private plugin_support::thread, private timer_alarm {
public:
    ui_forwarder(platform::completion_queue& queue, timer_manager& timers) : queue_(queue), timers_(timers) {}
    // Abandons what was forwarded but not delivered.
    ~ui_forwarder() override;

    // Starts forwarding. Returns false if the thread or the message queue cannot be created.
    bool start();
    // Allows deliveries; until then completions only pile up.
    void resume();
    // Ends forwarding and deliveries. Must not be called from a callback of the frame.
    void stop();

private:
    static constexpr std::uint64_t never = std::numeric_limits<std::uint64_t>::max();

    // On the UI thread.
    void deliver();
    void wake_by(std::uint64_t due) override;

    // On the forwarding thread.
    void run() override;

    // Under the lock.
    void wake_forwarder();
    void post_if_there_is_work();
    std::uint32_t time_to_wait() const;

    platform::completion_queue& queue_;
    timer_manager& timers_;
    platform::handle ui_queue_ = platform::handle::none;
    bool delivering_ = false; // UI thread only

    std::mutex lock_;
    std::deque<completion*> forwarded_;
    std::uint64_t timer_due_ = never; // no timer is due before this tick
    bool ui_busy_ = true;             // the message is queued or running, or deliveries are not allowed
    platform::io_request wake_;       // makes the forwarding thread look at these fields again
    bool wake_posted_ = false;
    bool stopping_ = false;
};

} // namespace framework

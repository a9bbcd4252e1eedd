#pragma once

#include "platform/threads/wait.h"

#include <atomic>

namespace plugin_support {

// A thread with a body of its own, which can be started again once it has ended. The body ends when it sees
// the stop event; the owner waits for that before it destroys the object.
class thread {
public:
    thread();
    thread(const thread&) = delete;
    thread& operator=(const thread&) = delete;
    virtual ~thread() = default;

    // False when the system has no thread or event to give. Throws std::logic_error while the last one still
    // runs.
    bool start();
    void stop(); // only sets the event; throws std::logic_error before the first start
    void stop_and_wait();

    platform::handle handle() const { return thread_.get(); } // of the last one started
    bool is_finished() const;                                 // also before the first start
    bool is_current() const { return id_ != 0 && id_ == platform::current_thread_id(); }

protected:
    virtual void run() = 0;

    platform::handle stop_event() const { return stop_event_.get(); }

private:
    platform::unique_handle stop_event_;
    platform::unique_handle thread_;
    std::atomic<std::uint32_t> id_{0};
};

} // namespace plugin_support

#pragma once

#include "platform/threads/wait.h"

#include <atomic>

namespace plugin_support {

// The base class of a worker thread, which can be restarted after it has finished. run() must return when the
// stop event is set, and the owner must wait for that before destroying the object.
class thread {
public:
    thread();
    thread(const thread&) = delete;
    thread& operator=(const thread&) = delete;
    virtual ~thread();

    // Starts the thread. Returns false if the thread or its event cannot be created. Throws std::logic_error
    // if it is still running.
    bool start();
    void stop(); // only sets the event; throws std::logic_error before the first start
    void stop_and_wait();

    platform::handle handle() const { return thread_.get(); } // of the most recently started thread
    bool is_finished() const;                                 // also true before the first start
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

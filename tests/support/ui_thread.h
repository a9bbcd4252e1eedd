#pragma once

#include "platform/threads/message_queue.h"

#include <future>
#include <thread>

// A thread that dispatches its message queue for as long as this object exists, like a program's main thread.
class ui_thread {
public:
    ~ui_thread() { platform::set_event(quit_.get()); }

    // Runs the action on the thread and waits for it.
    void run(const std::function<void()>& action) {
        const auto task = std::make_shared<std::packaged_task<void()>>(action);
        std::future<void> done = task->get_future();
        platform::post_message(queue_, this, [task] { (*task)(); });
        done.get();
    }

private:
    const platform::unique_handle quit_ = platform::create_event(platform::reset::manual);
    std::promise<platform::handle> started_;
    const std::jthread thread_{[this] {
        started_.set_value(platform::current_message_queue());
        platform::dispatch_messages_until(quit_.get());
    }};
    const platform::handle queue_ = started_.get_future().get();
};

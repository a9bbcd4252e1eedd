#pragma once

#include "plugin_support/base/thread.h"

#include <mutex>
#include <vector>

namespace framework {

// Receives the notification that an event was set.
class i_wait_objects_thread_notify {
public:
    virtual void on_event(platform::handle event) = 0;

protected:
    ~i_wait_objects_thread_notify() = default;
};

// A thread that waits for a limited number of events and notifies its owner, on that thread, of each one that
// is set, higher priorities first. An event may be closed once it is removed, but a notification already in
// progress may still arrive.
class wait_objects_thread final : private plugin_support::thread {
public:
    explicit wait_objects_thread(i_wait_objects_thread_notify& notify) : notify_(notify) {}
    ~wait_objects_thread() override { stop_and_wait(); }

    bool start() { return changed_ && thread::start(); } // false if thread or event cannot be created

    bool is_full() const;
    void add(platform::handle event, std::int64_t priority);
    void remove(platform::handle event);
    void move_to_back(platform::handle event);

private:
    struct waited_event {
        platform::handle event;
        std::int64_t priority;
    };

    void run() override;
    std::vector<platform::handle> objects() const;

    i_wait_objects_thread_notify& notify_;
    const platform::unique_handle changed_ = platform::create_event(platform::reset::automatic);
    mutable std::mutex lock_;
    std::vector<waited_event> events_; // in order of notification
};

} // namespace framework

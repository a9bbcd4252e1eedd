#pragma once

#include "plugin_support/base/thread.h"

#include <mutex>
#include <vector>

namespace framework {

// Hears that an event was set.
class i_wait_objects_thread_notify {
public:
    virtual void on_event(platform::handle event) = 0;

protected:
    ~i_wait_objects_thread_notify() = default;
};

// One thread that waits for a few events and tells, there, which one was set. Of several that are set, it
// tells those with a higher priority first. An event may be closed once it was removed; it may still be told
// then, if that was about to happen.
class wait_objects_thread final : private plugin_support::thread {
public:
    explicit wait_objects_thread(i_wait_objects_thread_notify& notify) : notify_(notify) {}
    ~wait_objects_thread() override { stop_and_wait(); }

    bool start() { return changed_ && thread::start(); } // false when the system has no thread or event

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
    std::vector<waited_event> events_; // in the order in which they are told
};

} // namespace framework

#pragma once

#include "framework/connect/wait_objects_thread.h"
#include "framework/frame/asyn_io_manager.h"

#include <list>
#include <map>
#include <memory>

namespace framework {

// Notifies its owner on the frame thread of events that were set; several signals before the delivery count
// as one. It starts as many threads as its events need. Use it only on the frame thread, or after that has
// ended.
class wait_objects_thread_manager final : private i_wait_objects_thread_notify {
public:
    wait_objects_thread_manager(asyn_io_manager& manager, i_wait_objects_thread_notify& owner)
        : manager_(manager), owner_(owner) {}
    ~wait_objects_thread_manager();

    bool add(platform::handle event, std::int64_t priority); // false if no thread can be started for it
    void remove(platform::handle event);                     // no notification follows
    void move_to_back(platform::handle event);               // behind all others, with priority 0

private:
    // The packet that carries one event's notification through the frame's queue.
    struct notice final : completion {
        notice(wait_objects_thread_manager& owner, platform::handle event, wait_objects_thread& thread)
            : owner(&owner), event(event), thread(thread) {}

        void complete() override;
        void abandon() override;

        wait_objects_thread_manager* owner; // null once the event was removed; the notice then owns itself
        const platform::handle event;
        wait_objects_thread& thread;
        bool in_queue = false; // guarded by the owner's lock
    };

    void on_event(platform::handle event) override; // called on the waiting thread
    wait_objects_thread* free_thread();
    static void release(std::unique_ptr<notice> removed);

    asyn_io_manager& manager_;
    i_wait_objects_thread_notify& owner_;
    std::mutex lock_; // held to change notices_, and to read it on other threads
    std::map<platform::handle, std::unique_ptr<notice>> notices_; // one for every event
    std::list<wait_objects_thread> threads_;
};

} // namespace framework

#pragma once

#include "framework/connect/wait_objects_thread.h"
#include "framework/frame/asyn_io_manager.h"

#include <list>
#include <map>
#include <memory>

namespace framework {

// Tells its owner on the frame thread which events were set: each once, however often it was set before the
// owner hears of it. It has as many threads as its events need. For the frame thread only, or when that has
// ended.
class wait_objects_thread_manager final : private i_wait_objects_thread_notify {
public:
    wait_objects_thread_manager(asyn_io_manager& manager, i_wait_objects_thread_notify& owner)
        : manager_(manager), owner_(owner) {}
    ~wait_objects_thread_manager();

    bool add(platform::handle event, std::int64_t priority); // false when there is no thread for it
    void remove(platform::handle event);                     // the owner hears of it no more
    void move_to_back(platform::handle event);               // behind all others, with priority 0

private:
    // Carries the news of one event through the frame's queue.
    struct notice final : completion {
        notice(wait_objects_thread_manager& owner, platform::handle event, wait_objects_thread& thread)
            : owner(&owner), event(event), thread(thread) {}

        void complete() override;
        void abandon() override;

        wait_objects_thread_manager* owner; // null once the event was removed; the notice then owns itself
        const platform::handle event;
        wait_objects_thread& thread;
        bool in_queue = false; // under the owner's lock
    };

    void on_event(platform::handle event) override; // on its thread
    wait_objects_thread* free_thread();
    static void release(std::unique_ptr<notice> removed);

    asyn_io_manager& manager_;
    i_wait_objects_thread_notify& owner_;
    std::mutex lock_; // for changing the notices, and for reading them on other threads
    std::map<platform::handle, std::unique_ptr<notice>> notices_; // one for every event
    std::list<wait_objects_thread> threads_;
};

} // namespace framework

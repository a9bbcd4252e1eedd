#pragma once

#include "platform/threads/wait.h"
#include "plugin_support/com/lock.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

#include <deque>
#include <functional>
#include <future>
#include <unordered_set>

namespace ferrant {

// Takes the calls of all threads to the frame thread, in their order. Unlike a message, an action that was
// accepted always runs: at the latest when the gate closes, because the plug-in is unloaded. Tasks that their
// clients hold beyond that still call through it, and then take turns under a lock.
//
// Create and close it on the frame thread. Any thread may call otherwise.
class frame_gate final : private plugin_support::asyn_message_handler {
public:
    // Has parts that cannot outlive the frame.
    class client {
    public:
        virtual void on_gate_closed() = 0;

    protected:
        ~client() = default;
    };

    bool is_open() const;
    bool in_frame_thread() const { return platform::current_thread_id() == frame_thread_; }

    // Queues the action. Returns false if the gate is closed.
    bool post(std::function<void()> action);

    // Runs the action and returns its result, or throws what it throws.
    template <class Action>
    auto call(const Action& action) -> decltype(action()) {
        if (in_frame_thread() && is_open()) return action();
        const auto task = std::make_shared<std::packaged_task<decltype(action())()>>(std::cref(action));
        auto result = task->get_future();
        if (post([task] { (*task)(); })) return result.get();
        const plugin_support::scoped_lock guard(closed_lock_);
        return action();
    }

    // Call these two from an action; the first only while the gate is open.
    void add(client& added);
    void remove(client& removed);

    // Runs what is still queued, then notifies and removes every client.
    void close();

private:
    void on_message(std::uint32_t, std::intptr_t, std::intptr_t) override { run_next(); }
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}
    bool run_next();

    const std::uint32_t frame_thread_ = platform::current_thread_id();
    std::unordered_set<client*> clients_;

    mutable std::mutex queue_lock_;
    std::deque<std::function<void()>> queue_; // one message is posted for each
    bool is_open_ = true;

    plugin_support::mutex closed_lock_; // stands for the frame thread from the start of `close` on
};

} // namespace ferrant

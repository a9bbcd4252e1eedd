/*
 * Gives each thread a queue of calls that can itself be waited for. Other threads reach it by
 * handle through post_message; the owner finds it in the thread-local own_queue and runs or
 * discards its messages. The lock guards the list together with the inherited flag, so both change
 * as one. Messages are taken out of the list under the lock but run after it is released.
 */
#include "platform/threads/message_queue.h"

#include "platform/threads/internal/signal_flag.h"

#include <array>
#include <list>
#include <mutex>

namespace platform {
namespace {

// Signalled exactly while it holds messages. Messages are run and destroyed outside the lock.
class message_queue final : public signal_flag {
public:
    using signal_flag::signal_flag;

    void post(const void* receiver, std::function<void()> message) {
        const std::scoped_lock guard(lock_);
        // The flag is set under the same lock; otherwise a concurrent pop() could clear it after
        // this message was added, and the owner would sleep on.
        messages_.emplace_back(receiver, std::move(message));
        set();
    }

    void discard(const void* receiver) {
        // Declared before the guard and so destroyed after it: destroying a message may run code
        // that uses this queue again, which would deadlock under the lock.
        std::list<queued_message> discarded;
        const std::scoped_lock guard(lock_);
        for (auto next = messages_.begin(); next != messages_.end();) {
            // `next` moves on first, because the splice takes this node into the other list.
            const auto message = next++;
            if (message->receiver == receiver) discarded.splice(discarded.end(), messages_, message);
        }
        if (messages_.empty()) clear();
    }

    bool dispatch_one() {
        const std::function<void()> message = pop();
        if (message) message();
        return message != nullptr;
    }
    void dispatch() {
        // The count is taken once. If a message dispatches in turn, fewer may be left, and the
        // remaining rounds find nothing.
        for (std::size_t left = size(); left > 0; --left) dispatch_one();
    }

private:
    struct queued_message {
        const void* receiver;
        std::function<void()> call;
    };

    std::size_t size() {
        const std::scoped_lock guard(lock_);
        return messages_.size();
    }

    std::function<void()> pop() {
        const std::scoped_lock guard(lock_);
        if (messages_.empty()) return nullptr;
        // Moved out, so that the caller runs and destroys the call without holding the lock.
        std::function<void()> first = std::move(messages_.front().call);
        messages_.pop_front();
        if (messages_.empty()) clear();
        return first;
    }

    std::mutex lock_;
    std::list<queued_message> messages_;
};

thread_local unique_handle own_queue;

} // namespace

handle current_message_queue() {
    // After a failure own_queue stays empty, so the next call tries again.
    if (!own_queue) {
        if (unique_descriptor wake = signal_flag::make_descriptor())
            own_queue.reset(add_object(std::make_shared<message_queue>(std::move(wake))));
    }
    return own_queue.get();
}

bool post_message(handle queue, const void* receiver, std::function<void()> message) {
    const auto found = find<message_queue>(queue);
    if (found) found->post(receiver, std::move(message));
    return found != nullptr;
}

void discard_messages(const void* receiver) {
    // A thread without a queue has nothing to discard, and none is created for it.
    if (own_queue) find<message_queue>(own_queue.get())->discard(receiver);
}

void dispatch_messages() {
    if (own_queue) find<message_queue>(own_queue.get())->dispatch();
}

bool dispatch_message() {
    return own_queue && find<message_queue>(own_queue.get())->dispatch_one();
}

bool dispatch_messages_until(handle object) {
    // Waiting for the own queue as well keeps posted messages running meanwhile.
    const std::array objects{object, current_message_queue()};
    for (;;) {
        const auto [status, index] = wait_any(objects);
        if (status == wait_status::failed) return false;
        if (objects[index] == object) return true;
        // Runs a whole batch before the next wait, so `object` may be signalled for a while before
        // this returns.
        dispatch_messages();
    }
}

} // namespace platform

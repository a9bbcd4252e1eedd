// Lists of requests. A request is in one of them at most, and joining costs no memory. For this layer's own
// sources only.
#pragma once

#include "platform/queue/completion_queue.h"

#include <atomic>

namespace platform {

// First in, first out, under its owner's lock.
class request_list {
public:
    bool empty() const { return !first_; }
    io_request& front() const { return *first_; }

    void push(io_request& request) {
        request.next_ = nullptr;
        if (first_)
            last_->next_ = &request;
        else
            first_ = &request;
        last_ = &request;
    }

    io_request& pop() {
        io_request& popped = *first_;
        first_ = popped.next_;
        return popped;
    }

private:
    io_request* first_ = nullptr;
    io_request* last_ = nullptr; // valid while there is a first
};

// What has come back: first in, first out, from any thread to the one that takes, without a lock. It knows
// whether the taker sleeps, so that only then somebody has to wake it.
class finished_requests {
public:
    // True when the taker sleeps. Only the first to come is told.
    bool push(io_request& request) {
        io_request* newest = newest_.load(std::memory_order_relaxed);
        do {
            request.next_ = newest == &asleep_ ? nullptr : newest;
        } while (!newest_.compare_exchange_weak(newest, &request, std::memory_order_release,
                                                std::memory_order_relaxed));
        return newest == &asleep_;
    }

    // Nothing came after it, and the taker has not seen it.
    bool is_last(const io_request& request) const {
        return newest_.load(std::memory_order_relaxed) == &request;
    }

    // The rest is for the taker.
    io_request* pop() {
        if (!oldest_ && newest_.load(std::memory_order_relaxed)) take_over();
        io_request* const popped = oldest_;
        if (popped) oldest_ = popped->next_;
        return popped;
    }

    // False when something has come meanwhile.
    bool fall_asleep() {
        io_request* none = nullptr;
        return !oldest_ && newest_.compare_exchange_strong(none, &asleep_, std::memory_order_relaxed);
    }

    void wake_up() {
        io_request* asleep = &asleep_;
        newest_.compare_exchange_strong(asleep, nullptr, std::memory_order_relaxed);
    }

private:
    // Turns the newest-first chain around.
    void take_over() {
        io_request* next = newest_.exchange(nullptr, std::memory_order_acquire);
        while (next) {
            io_request* const older = next->next_;
            next->next_ = oldest_;
            oldest_ = next;
            next = older;
        }
    }

    alignas(64) std::atomic<io_request*> newest_{nullptr}; // a chain down to the oldest, or &asleep_
    alignas(64) io_request* oldest_ = nullptr;             // a chain up to the newest that was taken over
    io_request asleep_;                                    // only its address says something
};

} // namespace platform

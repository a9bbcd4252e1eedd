// Intrusive lists of requests: a request is in at most one, and adding it does not allocate. Private to the
// platform layer.
#pragma once

#include "platform/queue/completion_queue.h"

#include <atomic>

namespace platform {

// A FIFO list, guarded by its owner's lock.
class request_list {
public:
    bool empty() const { return !first_; }
    io_request& front() const { return *first_; }

    bool has_at_least(std::size_t count) const {
        for (const io_request* next = first_; next && count > 0; next = next->next_) --count;
        return count == 0;
    }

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
    io_request* last_ = nullptr; // valid only if the list is not empty
};

// A lock-free FIFO queue of completions, with many producers and one consumer. It records whether the
// consumer sleeps, so that producers wake it only then.
class finished_requests {
public:
    // Appends a request. Returns true if the caller must wake the consumer; only one producer gets true.
    bool push(io_request& request) {
        io_request* newest = newest_.load(std::memory_order_relaxed);
        do {
            request.next_ = newest == &asleep_ ? nullptr : newest;
        } while (!newest_.compare_exchange_weak(newest, &request, std::memory_order_release,
                                                std::memory_order_relaxed));
        return newest == &asleep_;
    }

    // Returns true if nothing was pushed after the request and the consumer has not fetched it.
    bool is_last(const io_request& request) const {
        return newest_.load(std::memory_order_relaxed) == &request;
    }

    // The remaining methods are for the consumer only.
    io_request* pop() {
        if (!oldest_ && newest_.load(std::memory_order_relaxed)) fetch_pushed();
        io_request* const popped = oldest_;
        if (popped) oldest_ = popped->next_;
        return popped;
    }

    // Marks the consumer as sleeping. Returns false instead if the queue is not empty.
    bool try_mark_asleep() {
        io_request* none = nullptr;
        return !oldest_ && newest_.compare_exchange_strong(none, &asleep_, std::memory_order_relaxed);
    }

    void wake_up() {
        io_request* asleep = &asleep_;
        newest_.compare_exchange_strong(asleep, nullptr, std::memory_order_relaxed);
    }

private:
    // Fetches the producers' newest-first list and reverses it.
    void fetch_pushed() {
        io_request* next = newest_.exchange(nullptr, std::memory_order_acquire);
        while (next) {
            io_request* const older = next->next_;
            next->next_ = oldest_;
            oldest_ = next;
            next = older;
        }
    }

    alignas(64) std::atomic<io_request*> newest_{nullptr}; // linked newest first, or &asleep_
    alignas(64) io_request* oldest_ = nullptr;             // the consumer's list, oldest first
    io_request asleep_;                                    // a sentinel; only its address is used
};

} // namespace platform

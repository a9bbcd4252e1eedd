// The state of a completion queue, shared with its sockets. Private to the platform layer.
#pragma once

#include "platform/internal/descriptor.h"
#include "platform/queue/internal/file_transfers.h"

#include <array>
#include <optional>
#include <span>
#include <sys/epoll.h>

namespace platform {

// Collects completions, and lets the consumer (the thread that calls take) serve the sockets while it waits.
// It outlives its completion_queue as long as a socket refers to it.
class queue_core {
public:
    queue_core();

    io_request* take(std::uint32_t milliseconds);
    void finish(io_request& request); // any thread
    bool is_last(const io_request& request) const { return finished_.is_last(request); }

    // Registers the socket for edge-triggered events, which the consumer passes to its on_ready. Returns
    // false with errno set on failure.
    bool watch(int descriptor, handle socket, std::uint32_t events, bool watched_before);
    void unwatch(int descriptor);

    file_transfers& files() { return *files_; }

    // Shuts the queue down. Pending requests may be destroyed afterwards, so they are never touched again.
    void end();
    bool ended();
    template <class Action>
    void if_running(Action&& action) {
        const std::scoped_lock hold(ending_);
        if (!ended_) action();
    }

private:
    io_request* next_finished(); // null if no ready socket yields one either
    void find_ready_sockets(int milliseconds);
    void serve_next_socket();

    finished_requests finished_;
    unsigned consecutive_packets_ = 0;
    const unique_descriptor poll_;
    const unique_descriptor wake_; // written when a completion arrives while the consumer sleeps
    // Sockets are served one after the other, each for a while, so that a socket's next request finds its
    // buffer still in the CPU cache.
    std::array<epoll_event, 64> events_;
    std::span<const epoll_event> ready_; // the events not yet handled
    std::optional<file_transfers> files_;
    std::mutex ending_;
    bool ended_ = false;
};

} // namespace platform

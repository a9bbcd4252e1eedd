// The inside of a completion queue, which sockets hold on to. For this layer's own sources only.
#pragma once

#include "platform/internal/descriptor.h"
#include "platform/queue/internal/file_transfers.h"

#include <array>
#include <optional>
#include <span>
#include <sys/epoll.h>

namespace platform {

// Collects what has come back, and lets the taker look after the sockets while it waits. It outlives its
// completion_queue as long as a socket knows it.
class queue_core {
public:
    queue_core();

    io_request* take(std::uint32_t milliseconds);
    void finish(io_request& request); // any thread
    bool is_last(const io_request& request) const { return finished_.is_last(request); }

    // From now on the socket with this id hears from the taker when something can be moved again: about one
    // of the events, or about anything new. False, with errno, when the system refuses.
    bool watch(int descriptor, handle socket, std::uint32_t events, bool watched_before);
    void unwatch(int descriptor);

    file_transfers& files() { return *files_; }

    // After the end requests may be gone: nobody touches those that are still waiting.
    void end();
    bool ended();
    template <class Action>
    void if_running(Action&& action) {
        const std::scoped_lock hold(ending_);
        if (!ended_) action();
    }

private:
    io_request* next_finished(); // null when no ready socket has one to give either
    void find_ready_sockets(int milliseconds);
    void serve_next_socket();

    finished_requests finished_;
    unsigned taken_in_a_row_ = 0;
    const unique_descriptor poll_;
    const unique_descriptor wake_; // written when something has come while the taker sleeps
    // One socket is served after the other, each for a while: its next request then finds its memory still
    // in the processor's cache.
    std::array<epoll_event, 64> events_;
    std::span<const epoll_event> ready_; // those of the events that are still to be looked at
    std::optional<file_transfers> files_;
    std::mutex ending_;
    bool ended_ = false;
};

} // namespace platform

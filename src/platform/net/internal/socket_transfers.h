// The requests that a socket serves. For this layer's own sources only.
#pragma once

#include "platform/queue/internal/queue_core.h"

namespace platform {

// Serves each direction's requests in the order of their starts. A request is tried at once; it waits only
// when the socket has nothing to give, or no room. The socket's lock is held around every call, so that
// nobody touches the memory of a request that has ended.
class socket_transfers {
public:
    // False, with the reason in last_error(), when the socket belongs to another queue.
    bool start(int descriptor, handle socket, const std::shared_ptr<queue_core>& queue, io_request& request);
    // The queue's taker saw these epoll events.
    void on_ready(int descriptor, handle socket, std::uint32_t events);
    void cancel();
    void close(int descriptor); // cancels, and no event comes any more

private:
    struct direction {
        request_list waiting;
        bool ready = true;    // a call may have something to do; when not, an event will say so
        bool watched = false; // the queue's taker hears that event
    };

    bool join(const std::shared_ptr<queue_core>& queue);
    direction& direction_of(const io_request& request) {
        return request.kind_ < io_request::kind::send ? in_ : out_;
    }
    void serve(int descriptor, handle socket, direction& side);
    bool attempt(int descriptor, direction& side, io_request& request);
    void end_requests(direction& side, std::uint32_t error);
    bool watch(int descriptor, handle socket, direction& side);
    static int call(int descriptor, io_request& request);

    std::shared_ptr<queue_core> queue_; // that of the first request
    direction in_;
    direction out_;
    std::uint32_t watched_events_ = 0;
    unsigned received_in_a_row_ = 0; // since the last event
    bool stays_readable_ = false;    // no further event will tell of the peer's end, or of an error
};

} // namespace platform

// A socket's pending requests. Private to the platform layer.
#pragma once

#include "platform/queue/internal/queue_core.h"

namespace platform {

// Serves each direction's requests in the order of their starts. A request is tried at once and waits only if
// it would block. The socket's lock must be held around every call, so that a completed request's buffer is
// never touched.
class socket_transfers {
public:
    // Starts a request. Returns false with last_error() set if the socket belongs to another queue.
    bool start(int descriptor, handle socket, const std::shared_ptr<queue_core>& queue, io_request& request);
    // Handles epoll events; called by the queue's consumer.
    void on_ready(int descriptor, handle socket, std::uint32_t events);
    void cancel();
    void close(int descriptor); // cancels the requests and stops watching

private:
    struct direction {
        request_list waiting;
        bool ready = true;    // a call may succeed; if false, wait for an event
        bool watched = false; // that event is registered with the queue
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

    std::shared_ptr<queue_core> queue_; // set by the first request
    direction in_;
    direction out_;
    std::uint32_t watched_events_ = 0;
    unsigned consecutive_receives_ = 0; // since the last event
    bool stays_readable_ = false;       // end of stream or an error, which no further event will announce
};

} // namespace platform

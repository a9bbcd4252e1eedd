#include "platform/net/internal/socket_transfers.h"

#include "platform/assertion.h"
#include "platform/error.h"
#include "platform/internal/errno_table.h"
#include "platform/net/internal/socket_calls.h"

#include <cerrno>
#include <sys/epoll.h>

namespace platform {
namespace {

// After these events, no further one announces that the socket is readable.
constexpr std::uint32_t final_events = EPOLLRDHUP | EPOLLHUP | EPOLLERR | EPOLLPRI;

// Consecutive receives keep their buffer in the CPU cache; after this many, other sockets get a turn.
constexpr unsigned max_consecutive_receives = 32;

} // namespace

bool socket_transfers::start(int descriptor, handle socket, const std::shared_ptr<queue_core>& queue,
                             io_request& request) {
    if (!join(queue)) return false;
    direction& side = direction_of(request);
    side.waiting.push(request);
    serve(descriptor, socket, side);
    return true;
}

void socket_transfers::on_ready(int descriptor, handle socket, std::uint32_t events) {
    if (events & final_events) stays_readable_ = true;
    if (events & (EPOLLIN | final_events)) {
        in_.ready = true;
        consecutive_receives_ = 0;
        serve(descriptor, socket, in_);
    }
    if (events & (EPOLLOUT | EPOLLHUP | EPOLLERR)) {
        out_.ready = true;
        serve(descriptor, socket, out_);
    }
}

void socket_transfers::cancel() {
    if (!queue_) return;
    queue_->if_running([this] {
        end_requests(in_, operation_aborted);
        end_requests(out_, operation_aborted);
    });
}

void socket_transfers::close(int descriptor) {
    cancel();
    // Closing the descriptor is not enough: a child process that is just starting may still share it.
    if (watched_events_) queue_->unwatch(descriptor);
}

bool socket_transfers::join(const std::shared_ptr<queue_core>& queue) {
    if (queue_ == queue) return true;
    if (queue_ && !queue_->ended()) {
        set_last_error(invalid_parameter);
        return false;
    }
    *this = {};
    queue_ = queue;
    return true;
}

// Runs the requests that can proceed now, and watches the socket if any remain.
void socket_transfers::serve(int descriptor, handle socket, direction& side) {
    while (!side.waiting.empty() && side.ready)
        if (attempt(descriptor, side, side.waiting.front())) queue_->finish(side.waiting.pop());
    if (!side.waiting.empty() && !side.watched && !watch(descriptor, socket, side))
        end_requests(side, socket_error(errno));
}

// Tries a request. Returns false if it would block.
bool socket_transfers::attempt(int descriptor, direction& side, io_request& request) {
    const int error = call(descriptor, request);
    side.ready = error != EAGAIN;
    if (!side.ready) return false;
    request.error = socket_error(error);
    // A short receive has drained the socket, so the next one need not try.
    if (request.kind_ == io_request::kind::receive && request.bytes > 0 && request.bytes < request.size_)
        side.ready = stays_readable_;
    // Watching the socket again reports it at once, but behind the sockets that are already ready.
    if (&side == &in_ && ++consecutive_receives_ == max_consecutive_receives)
        side.ready = side.watched = false;
    return true;
}

void socket_transfers::end_requests(direction& side, std::uint32_t error) {
    while (!side.waiting.empty()) {
        io_request& request = side.waiting.pop();
        request.error = error;
        queue_->finish(request);
    }
}

bool socket_transfers::watch(int descriptor, handle socket, direction& side) {
    const std::uint32_t events =
        watched_events_ | (&side == &in_ ? EPOLLIN | EPOLLRDHUP | EPOLLPRI : EPOLLOUT);
    side.watched = queue_->watch(descriptor, socket, events, watched_events_ != 0);
    if (side.watched) watched_events_ = events;
    return side.watched;
}

// Makes the request's system call. Returns 0 or an errno.
int socket_transfers::call(int descriptor, io_request& request) {
    switch (request.kind_) {
    case io_request::kind::receive: return receive(descriptor, request.data_, request.size_, request.bytes);
    case io_request::kind::receive_from:
        return receive_from(descriptor, request.data_, request.size_, request.bytes, request.peer);
    case io_request::kind::accept: return accept_from(descriptor, request.accepted);
    case io_request::kind::send: return send(descriptor, request.data_, request.size_, request.bytes);
    case io_request::kind::send_to:
        return send_to(descriptor, request.data_, request.size_, request.bytes, request.peer);
    case io_request::kind::read:
    case io_request::kind::write: break;
    }
    fail("a socket was asked for a file transfer");
}

} // namespace platform

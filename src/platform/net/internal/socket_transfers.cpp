#include "platform/net/internal/socket_transfers.h"

#include "platform/assertion.h"
#include "platform/error.h"
#include "platform/internal/errno_table.h"
#include "platform/net/internal/socket_calls.h"

#include <cerrno>
#include <sys/epoll.h>

namespace platform {
namespace {

// After these no further event tells that there is something to read.
constexpr std::uint32_t lasting = EPOLLRDHUP | EPOLLHUP | EPOLLERR | EPOLLPRI;

// So many receives in a row find their memory still in the processor's cache. Then others get their turn.
constexpr unsigned longest_row = 32;

} // namespace

bool socket_transfers::start(int descriptor, handle socket, const std::shared_ptr<queue_core>& queue,
                             io_request& request) {
    if (!join(queue)) return false;
    direction& way = way_of(request);
    way.waiting.push(request);
    serve(descriptor, socket, way);
    return true;
}

void socket_transfers::on_ready(int descriptor, handle socket, std::uint32_t events) {
    if (events & lasting) stays_readable_ = true;
    if (events & (EPOLLIN | lasting)) {
        in_.ready = true;
        received_in_a_row_ = 0;
        serve(descriptor, socket, in_);
    }
    if (events & (EPOLLOUT | EPOLLHUP | EPOLLERR)) {
        out_.ready = true;
        serve(descriptor, socket, out_);
    }
}

void socket_transfers::cancel() {
    if (!queue_) return;
    queue_->unless_ended([this] {
        end_requests(in_, operation_aborted);
        end_requests(out_, operation_aborted);
    });
}

void socket_transfers::close(int descriptor) {
    cancel();
    // Closing the descriptor alone would not do while a child process that is just starting has it too.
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

// Moves what can be moved now, and sees to it that an event tells when the rest can be.
void socket_transfers::serve(int descriptor, handle socket, direction& way) {
    while (!way.waiting.empty() && way.ready)
        if (attempt(descriptor, way, way.waiting.front())) queue_->finish(way.waiting.pop());
    if (!way.waiting.empty() && !way.watched && !watch(descriptor, socket, way))
        end_requests(way, socket_error(errno));
}

// False when the request has to wait for more.
bool socket_transfers::attempt(int descriptor, direction& way, io_request& request) {
    const int error = call(descriptor, request);
    way.ready = error != EAGAIN;
    if (!way.ready) return false;
    request.error = socket_error(error);
    // A receive that was given less than it asked for has emptied the socket: the next one need not try.
    if (request.kind_ == io_request::kind::receive && request.bytes > 0 && request.bytes < request.size_)
        way.ready = stays_readable_;
    // Watched anew, the socket is heard of again at once, but after those that are ready by now.
    if (&way == &in_ && ++received_in_a_row_ == longest_row) way.ready = way.watched = false;
    return true;
}

void socket_transfers::end_requests(direction& way, std::uint32_t error) {
    while (!way.waiting.empty()) {
        io_request& request = way.waiting.pop();
        request.error = error;
        queue_->finish(request);
    }
}

bool socket_transfers::watch(int descriptor, handle socket, direction& way) {
    const std::uint32_t events =
        watched_events_ | (&way == &in_ ? EPOLLIN | EPOLLRDHUP | EPOLLPRI : EPOLLOUT);
    way.watched = queue_->watch(descriptor, socket, events, watched_events_ != 0);
    if (way.watched) watched_events_ = events;
    return way.watched;
}

// 0 or an errno.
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

#include "platform/socket_transfers.h"

#include "platform/assertion.h"
#include "platform/errno_table.h"
#include "platform/error.h"
#include "platform/socket_calls.h"

#include <cerrno>
#include <sys/epoll.h>

namespace platform {
namespace {

// After these no further event tells that there is something to read.
constexpr std::uint32_t lasting = EPOLLRDHUP | EPOLLHUP | EPOLLERR | EPOLLPRI;

} // namespace

bool socket_transfers::start(int descriptor, handle socket, const std::shared_ptr<queue_core>& queue,
                             io_request& request) {
    if (!join(queue)) return false;
    direction& way = way_of(request);
    if (way.waiting.empty() && attempt(descriptor, way, request)) {
        queue_->finish(request);
        return true;
    }
    way.waiting.push(request);
    if (!way.watched && !watch(descriptor, socket, way)) {
        request.error = socket_error(errno);
        queue_->finish(way.waiting.pop()); // the first to wait is alone
    }
    return true;
}

void socket_transfers::on_ready(int descriptor, std::uint32_t events) {
    if (events & lasting) stays_readable_ = true;
    if (events & (EPOLLIN | lasting)) serve(descriptor, in_);
    if (events & (EPOLLOUT | EPOLLHUP | EPOLLERR)) serve(descriptor, out_);
}

void socket_transfers::cancel() {
    if (!queue_) return;
    queue_->unless_ended([this] {
        for (direction* way : {&in_, &out_})
            while (!way->waiting.empty()) {
                io_request& request = way->waiting.pop();
                request.error = operation_aborted;
                queue_->finish(request);
            }
    });
}

void socket_transfers::close(int descriptor) {
    cancel();
    // Closing the descriptor alone would not do while a child process that is just starting has it too.
    if (in_.watched || out_.watched) queue_->unwatch(descriptor);
}

bool socket_transfers::join(const std::shared_ptr<queue_core>& queue) {
    if (queue_ == queue) return true;
    if (queue_ && !queue_->ended()) {
        set_last_error(invalid_parameter);
        return false;
    }
    in_ = out_ = {};
    queue_ = queue;
    return true;
}

// Moves what can be moved now. False when the request has to wait for more.
bool socket_transfers::attempt(int descriptor, direction& way, io_request& request) {
    if (!way.ready) return false;
    const int error = call(descriptor, request);
    way.ready = error != EAGAIN;
    if (!way.ready) return false;
    request.error = socket_error(error);
    // A receive that was given less than it asked for has emptied the socket: the next one need not try.
    if (request.kind_ == io_request::kind::receive && request.bytes > 0 && request.bytes < request.size_)
        way.ready = stays_readable_;
    return true;
}

void socket_transfers::serve(int descriptor, direction& way) {
    way.ready = true;
    while (!way.waiting.empty() && attempt(descriptor, way, way.waiting.front()))
        queue_->finish(way.waiting.pop());
}

bool socket_transfers::watch(int descriptor, handle socket, direction& way) {
    const bool watched_before = in_.watched || out_.watched;
    std::uint32_t events = 0;
    if (in_.watched || &way == &in_) events |= EPOLLIN | EPOLLRDHUP | EPOLLPRI;
    if (out_.watched || &way == &out_) events |= EPOLLOUT;
    way.watched = queue_->watch(descriptor, socket, events, watched_before);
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

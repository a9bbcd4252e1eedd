#include "platform/net/internal/socket_object.h"

#include "platform/error.h"
#include "platform/internal/errno_table.h"
#include "platform/net/internal/socket_calls.h"

#include <cerrno>

namespace platform {

unique_handle socket_object::open(unique_descriptor descriptor, state initial_state) {
    const auto made = std::make_shared<socket_object>(std::move(descriptor), initial_state);
    const std::scoped_lock hold(made->lock_);
    made->id_ = add_object(made);
    return unique_handle(made->id_);
}

bool socket_object::start(const std::shared_ptr<queue_core>& queue, io_request& request) {
    const std::scoped_lock hold(lock_);
    return is_open() && serves(request) && transfers_.start(descriptor_.get(), id_, queue, request);
}

void socket_object::cancel() {
    const std::scoped_lock hold(lock_);
    transfers_.cancel();
}

void socket_object::on_ready(std::uint32_t events) {
    const std::scoped_lock hold(lock_);
    if (descriptor_) transfers_.on_ready(descriptor_.get(), id_, events);
}

void socket_object::on_activity() {
    const std::scoped_lock hold(lock_);
    if (descriptor_ && binding_.probe(descriptor_.get(), id_) & socket_connected && !is_connected())
        state_ = state::failed;
}

void socket_object::on_close() {
    const std::scoped_lock hold(lock_);
    transfers_.close(descriptor_.get());
    binding_.unbind(descriptor_.get());
    descriptor_ = {};
}

bool socket_object::bind(endpoint local) {
    const std::scoped_lock hold(lock_);
    if (!is_open()) return false;
    // Without this a restarted listener would wait for its old connections to expire. Two open listeners
    // still exclude each other; two datagram sockets would not.
    if (state_ != state::datagrams) set_option(descriptor_.get(), SOL_SOCKET, SO_REUSEADDR, 1);
    return succeeds(platform::bind(descriptor_.get(), local));
}

bool socket_object::listen(int backlog) {
    const std::scoped_lock hold(lock_);
    if (!is_open() || !succeeds(platform::listen(descriptor_.get(), backlog))) return false;
    state_ = state::listening;
    return succeeds(binding_.await(descriptor_.get(), id_, socket_incoming));
}

bool socket_object::connect(endpoint peer) {
    const std::scoped_lock hold(lock_);
    if (!is_open()) return false;
    if (is_connected()) return succeeds(EISCONN);
    if (state_ != state::unconnected) {
        // Clear the previous attempt, whose result would be taken for the next one's.
        binding_.forget_connect();
        disconnect(descriptor_.get());
    }
    const int error = platform::connect(descriptor_.get(), peer);
    state_ = !error ? state::connected : error == EINPROGRESS ? state::connecting : state::failed;
    // Arm the watcher only now: before connect() it would report a hang-up at once.
    const int unwatched =
        state_ == state::connecting ? binding_.await(descriptor_.get(), id_, socket_connected) : 0;
    return succeeds(unwatched ? unwatched : error);
}

std::optional<accepted_socket> socket_object::accept() {
    const std::scoped_lock hold(lock_);
    if (!is_open()) return std::nullopt;
    accepted_socket accepted;
    const int error = accept_from(descriptor_.get(), accepted);
    binding_.await(descriptor_.get(), id_, socket_incoming);
    if (!succeeds(error)) return std::nullopt;
    return accepted;
}

std::optional<std::uint32_t> socket_object::receive_datagram(void* data, std::size_t size, endpoint& from) {
    const std::scoped_lock hold(lock_);
    if (!is_open()) return std::nullopt;
    std::uint32_t bytes = 0;
    const int error = receive_from(descriptor_.get(), data, size, bytes, from);
    binding_.await(descriptor_.get(), id_, socket_readable);
    if (!succeeds(error)) return std::nullopt;
    return bytes;
}

bool socket_object::send_datagram(const void* data, std::size_t size, endpoint to) {
    const std::scoped_lock hold(lock_);
    if (!is_open()) return false;
    std::uint32_t bytes = 0;
    const int error = send_to(descriptor_.get(), data, size, bytes, to);
    if (error == EAGAIN) binding_.await(descriptor_.get(), id_, socket_writable);
    return succeeds(error);
}

bool socket_object::bind_event(handle event, unsigned activities) {
    const std::scoped_lock hold(lock_);
    if (!is_open()) return false;
    const unsigned possible = state_ == state::datagrams    ? socket_readable | socket_writable
                              : state_ == state::listening  ? socket_incoming
                              : state_ == state::connecting ? socket_connected
                                                            : 0u;
    return succeeds(binding_.bind(descriptor_.get(), id_, event, activities, possible));
}

std::optional<activity_report> socket_object::read_activities() {
    const std::scoped_lock hold(lock_);
    if (!is_open()) return std::nullopt;
    return binding_.report();
}

bool socket_object::is_open() const {
    if (!descriptor_) set_last_error(invalid_handle);
    return bool(descriptor_);
}

// Returns true if the socket's state allows this kind of request.
bool socket_object::serves(const io_request& request) {
    switch (request.kind_) {
    case io_request::kind::receive:
    case io_request::kind::send: return is_connected() || succeeds(ENOTCONN);
    case io_request::kind::accept: return state_ == state::listening || succeeds(EINVAL);
    default: return state_ == state::datagrams || succeeds(EOPNOTSUPP);
    }
}

bool socket_object::succeeds(int error) {
    if (error) set_last_error(socket_error(error));
    return !error;
}

// Returns true if the socket is connected, even if the watcher has not reported that yet.
bool socket_object::is_connected() {
    sockaddr_in peer;
    socklen_t length = sizeof peer;
    if (state_ == state::connecting &&
        ::getpeername(descriptor_.get(), reinterpret_cast<sockaddr*>(&peer), &length) == 0)
        state_ = state::connected;
    return state_ == state::connected;
}

} // namespace platform

#include "platform/net/socket.h"

#include "platform/error.h"
#include "platform/internal/errno_table.h"
#include "platform/net/internal/socket_calls.h"
#include "platform/net/internal/socket_object.h"

#include <array>
#include <cerrno>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>

namespace platform {
namespace {

// The number of SYN retransmissions; the kernel then gives up after 15 to 20 seconds.
constexpr int connect_retries = 3;

// A silent peer is asked whether it is still there, and the connection ends 45 seconds after its last sign of
// life. A peer that is only busy answers, and on a slow line that is full of files it has half a minute to.
// Bytes that it has not acknowledged have their own, longer timeouts.
constexpr int silence_before_probes = 15; // in seconds
constexpr int probe_period = 6;
constexpr int max_probes = 5;

// Every write is a whole message. Waiting to join it with the next would cost a delayed acknowledgement, 40
// ms, whenever two follow each other, as a TLS handshake and its first request do.
int set_stream_options(int descriptor) {
    constexpr std::array<int, 3> options[] = {{IPPROTO_TCP, TCP_NODELAY, 1},
                                              {IPPROTO_TCP, TCP_SYNCNT, connect_retries},
                                              {SOL_SOCKET, SO_KEEPALIVE, 1},
                                              {IPPROTO_TCP, TCP_KEEPIDLE, silence_before_probes},
                                              {IPPROTO_TCP, TCP_KEEPINTVL, probe_period},
                                              {IPPROTO_TCP, TCP_KEEPCNT, max_probes}};
    for (const auto& [level, option, value] : options)
        if (const int error = set_option(descriptor, level, option, value)) return error;
    return 0;
}

unique_handle make(int type, int protocol, socket_object::state initial_state) {
    unique_descriptor made(::socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol));
    const int error = !made                 ? errno
                      : type == SOCK_STREAM ? set_stream_options(made.get())
                      : type == SOCK_DGRAM  ? set_option(made.get(), SOL_SOCKET, SO_BROADCAST, 1)
                                            : 0;
    if (!error) return socket_object::open(std::move(made), initial_state);
    set_last_error(socket_error(error));
    return {};
}

template <class Call>
bool with_descriptor(handle socket, Call&& call) {
    const auto found = find<socket_object>(socket);
    return found && found->with_descriptor(call);
}

template <auto Query>
std::optional<endpoint> query_endpoint(handle socket) {
    sockaddr_in address{};
    socklen_t length = sizeof address;
    const bool known = with_descriptor(socket, [&](int descriptor) {
        return Query(descriptor, reinterpret_cast<sockaddr*>(&address), &length) == 0 ? 0 : errno;
    });
    if (!known) return std::nullopt;
    return from_system(address);
}

} // namespace

unique_handle create_tcp_socket() {
    return make(SOCK_STREAM, IPPROTO_TCP, socket_object::state::unconnected);
}

unique_handle create_udp_socket() {
    return make(SOCK_DGRAM, IPPROTO_UDP, socket_object::state::datagrams);
}

unique_handle create_icmp_socket() {
    return make(SOCK_RAW, IPPROTO_ICMP, socket_object::state::datagrams);
}

bool bind(handle socket, endpoint local) {
    const auto found = find<socket_object>(socket);
    return found && found->bind(local);
}

bool listen(handle socket, int backlog) {
    const auto found = find<socket_object>(socket);
    return found && found->listen(backlog);
}

bool connect(handle socket, endpoint peer) {
    const auto found = find<socket_object>(socket);
    return found && found->connect(peer);
}

bool set_brief_connect(handle socket, bool is_brief) {
    const int retries = is_brief ? 1 : connect_retries;
    return with_descriptor(socket, [=](int it) { return set_option(it, IPPROTO_TCP, TCP_SYNCNT, retries); });
}

std::optional<endpoint> local_endpoint(handle socket) {
    return query_endpoint<::getsockname>(socket);
}

std::optional<endpoint> peer_endpoint(handle socket) {
    return query_endpoint<::getpeername>(socket);
}

bool has_peer_closed(handle socket) {
    pollfd state{.events = POLLRDHUP};
    with_descriptor(socket, [&](int it) {
        state.fd = it;
        return ::poll(&state, 1, 0) < 0 ? errno : 0;
    });
    return state.revents & POLLRDHUP;
}

std::uint32_t bytes_under_way(handle socket) {
    int bytes = 0;
    with_descriptor(socket, [&](int it) { return ::ioctl(it, SIOCOUTQ, &bytes) < 0 ? errno : 0; });
    return static_cast<std::uint32_t>(bytes);
}

bool set_receive_buffer(handle socket, std::uint32_t bytes) {
    return with_descriptor(socket, [=](int it) { return set_option(it, SOL_SOCKET, SO_RCVBUF, bytes); });
}

bool set_send_buffer(handle socket, std::uint32_t bytes) {
    return with_descriptor(socket, [=](int it) { return set_option(it, SOL_SOCKET, SO_SNDBUF, bytes); });
}

bool set_time_to_live(handle socket, std::uint32_t hops) {
    return with_descriptor(socket, [=](int it) { return set_option(it, IPPROTO_IP, IP_TTL, hops); });
}

std::optional<accepted_socket> accept(handle listener) {
    const auto found = find<socket_object>(listener);
    return found ? found->accept() : std::nullopt;
}

std::optional<std::uint32_t> receive_datagram(handle socket, void* data, std::size_t size, endpoint& from) {
    const auto found = find<socket_object>(socket);
    return found ? found->receive_datagram(data, size, from) : std::nullopt;
}

bool send_datagram(handle socket, const void* data, std::size_t size, endpoint to) {
    const auto found = find<socket_object>(socket);
    return found && found->send_datagram(data, size, to);
}

bool bind_event(handle socket, handle event, unsigned activities) {
    const auto found = find<socket_object>(socket);
    return found && found->bind_event(event, activities);
}

std::optional<activity_report> read_activities(handle socket) {
    const auto found = find<socket_object>(socket);
    return found ? found->read_activities() : std::nullopt;
}

} // namespace platform

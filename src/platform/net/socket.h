// IPv4 sockets: creating and connecting them, and signalling their activity through events. Transfers go
// through a completion queue (completion_queue.h). No call here blocks.
#pragma once

#include "platform/handle.h"

#include <cstddef>
#include <optional>

namespace platform {

// One end of a connection, or the source or destination of a datagram.
struct endpoint {
    std::uint32_t address = 0; // network byte order; 0 is any address
    std::uint16_t port = 0;    // host byte order; 0 lets the system choose

    friend bool operator==(const endpoint&, const endpoint&) = default;
};

unique_handle create_tcp_socket();

// Creates a UDP socket that may broadcast. An unreachable peer does not make a later receive fail.
unique_handle create_udp_socket();

// Creates a socket for whole ICMP messages. Fails with socket_access_denied without the privilege.
unique_handle create_icmp_socket();

// Binds the socket. Fails with socket_address_in_use if another open listener or datagram socket has the
// port.
bool bind(handle socket, endpoint local);
bool listen(handle socket, int backlog);

// Starts connecting. Returning false with socket_would_block means that the connect is in progress: an event
// bound to socket_connected signals the result, which is socket_timed_out after 15 to 20 seconds without an
// answer. After a failure the socket may connect again, to any address.
bool connect(handle socket, endpoint peer);

// Makes later connects of the socket wait for an answer for only 3 seconds, or as long as usual again.
bool set_brief_connect(handle socket, bool is_brief);

std::optional<endpoint> local_endpoint(handle socket);
std::optional<endpoint> peer_endpoint(handle socket);

// Returns true if the peer has ended its stream or reset the connection, even if bytes remain to be read.
bool has_peer_closed(handle socket);

// Returns how many of the bytes that the socket has taken are still on their way: the peer's system has not
// acknowledged them.
std::uint32_t bytes_under_way(handle socket);

bool set_receive_buffer(handle socket, std::uint32_t bytes);
bool set_send_buffer(handle socket, std::uint32_t bytes);
bool set_time_to_live(handle socket, std::uint32_t hops);

// A connection that a listener accepted. The endpoints remain available after the peer has disconnected.
struct accepted_socket {
    unique_handle socket;
    endpoint local;
    endpoint peer;
};

// These never block: they fail with socket_would_block if there is nothing to accept or receive, or no room
// to send. A datagram longer than the buffer fails with socket_message_too_long.
std::optional<accepted_socket> accept(handle listener);
std::optional<std::uint32_t> receive_datagram(handle socket, void* data, std::size_t size, endpoint& from);
bool send_datagram(handle socket, const void* data, std::size_t size, endpoint to);

// The socket conditions that an event can be bound to.
enum socket_activity : unsigned {
    socket_readable = 1,  // a datagram has arrived
    socket_writable = 2,  // a datagram can be sent
    socket_incoming = 8,  // a connection waits to be accepted
    socket_connected = 16 // a connect has succeeded or failed
};

// Makes the socket set the event when one of the activities occurs. Each is signalled once and re-armed by
// the matching call: receive_datagram, a send_datagram that would have blocked, accept, connect. A socket has
// one event: a new binding replaces the old one, and an empty set of activities removes it.
bool bind_event(handle socket, handle event, unsigned activities);

struct activity_report {
    unsigned activities;
    std::uint32_t error; // the result of the finished connect
};

// Returns the activities since the last call, and resets the event.
std::optional<activity_report> read_activities(handle socket);

} // namespace platform

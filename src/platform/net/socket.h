// IPv4 sockets: making and connecting them, and events that tell what happens to them. What they transfer
// goes through a completion queue (completion_queue.h). No call here waits.
#pragma once

#include "platform/handle.h"

#include <cstddef>
#include <optional>

namespace platform {

// One end of a connection, or where a datagram comes from or goes to.
struct endpoint {
    std::uint32_t address = 0; // in network order; 0 is any address
    std::uint16_t port = 0;    // in host order; 0 lets the system choose

    friend bool operator==(const endpoint&, const endpoint&) = default;
};

unique_handle create_tcp_socket();

// May broadcast. A datagram that found nobody at its peer disturbs no later receive.
unique_handle create_udp_socket();

// For whole ICMP messages. Without the right to them: socket_access_denied.
unique_handle create_icmp_socket();

// A port that another live listener or datagram socket has is socket_address_in_use.
bool bind(handle socket, endpoint local);
bool listen(handle socket, int backlog);

// Starts to connect. False with socket_would_block means that the outcome is on its way: an event bound to
// socket_connected will tell it, after 15 to 20 seconds (socket_timed_out) when nobody answers. A socket that
// failed to connect may try again, with any address.
bool connect(handle socket, endpoint peer);

std::optional<endpoint> local_endpoint(handle socket);
std::optional<endpoint> peer_endpoint(handle socket);

bool set_receive_buffer(handle socket, std::uint32_t bytes);
bool set_send_buffer(handle socket, std::uint32_t bytes);
bool set_time_to_live(handle socket, std::uint32_t hops);

// A connection that a listener accepted. Its ends stay known when the peer has gone.
struct accepted_socket {
    unique_handle socket;
    endpoint local;
    endpoint peer;
};

// These answer at once: socket_would_block when there is nothing to accept, to receive or no room to send. A
// datagram longer than the buffer is socket_message_too_long.
std::optional<accepted_socket> accept(handle listener);
std::optional<std::uint32_t> receive_datagram(handle socket, void* data, std::size_t size, endpoint& from);
bool send_datagram(handle socket, const void* data, std::size_t size, endpoint to);

// What can happen to a socket that somebody waits for with an event.
enum socket_activity : unsigned {
    socket_readable = 1,  // a datagram has come
    socket_writable = 2,  // a datagram can be sent
    socket_incoming = 8,  // a connection waits to be accepted
    socket_connected = 16 // a connect has ended, well or not
};

// Sets the event when one of the activities happens. Each is told once, and again after the call that answers
// it: receive_datagram, a send_datagram that would have blocked, accept, connect. A socket has one event; a
// new binding replaces the old one, and no activities at all dissolve it.
bool bind_event(handle socket, handle event, unsigned activities);

struct activity_report {
    unsigned activities;
    std::uint32_t error; // of the connect that has ended
};

// What has happened since the last report. Resets the event.
std::optional<activity_report> read_activities(handle socket);

} // namespace platform

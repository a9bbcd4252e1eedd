// Sockets on loopback for the tests.
#pragma once

#include "platform/error.h"
#include "platform/queue/completion_queue.h"
#include "platform/threads/wait.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

namespace loopback {

inline const platform::endpoint any_port{htonl(INADDR_LOOPBACK), 0};

struct listener {
    platform::unique_handle socket = platform::create_tcp_socket();
    platform::endpoint place;

    explicit listener(int backlog = 128) {
        EXPECT_TRUE(platform::bind(socket.get(), any_port) && platform::listen(socket.get(), backlog));
        place = platform::local_endpoint(socket.get()).value();
    }
};

// A port without a listener, reserved for the lifetime of this object.
struct closed_port {
    platform::unique_handle socket = platform::create_tcp_socket();
    platform::endpoint place;

    closed_port() {
        EXPECT_TRUE(platform::bind(socket.get(), any_port));
        place = platform::local_endpoint(socket.get()).value();
    }
};

// Connects and waits for the result.
inline platform::unique_handle connect_to(platform::endpoint place) {
    platform::unique_handle socket = platform::create_tcp_socket();
    const platform::unique_handle event = platform::create_event(platform::reset::automatic);
    EXPECT_TRUE(platform::bind_event(socket.get(), event.get(), platform::socket_connected));
    if (!platform::connect(socket.get(), place)) {
        EXPECT_EQ(platform::last_error(), platform::socket_would_block);
        EXPECT_EQ(platform::wait(event.get()), platform::wait_status::signalled);
        EXPECT_EQ(platform::read_activities(socket.get())->error, platform::no_error);
    }
    return socket;
}

// The two ends of one connection.
struct connection {
    platform::unique_handle near;
    platform::unique_handle far;

    connection() {
        const listener server;
        near = connect_to(server.place);
        auto accepted = platform::accept(server.socket.get());
        EXPECT_TRUE(accepted);
        if (accepted) far = std::move(accepted->socket);
    }
};

struct datagram_socket {
    platform::unique_handle socket = platform::create_udp_socket();
    platform::endpoint place;

    datagram_socket() {
        EXPECT_TRUE(platform::bind(socket.get(), any_port));
        place = platform::local_endpoint(socket.get()).value();
    }
};

} // namespace loopback

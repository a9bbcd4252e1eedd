#pragma once

#include "framework/plain_peer.h"

#include <functional>
#include <list>
#include <mutex>
#include <thread>

// Listens on a free port of 127.0.0.1, and serves each connection on a thread of its own, until it is
// destroyed.
class connection_threads {
public:
    enum class ending { close, reset };
    // Serves a connection, whose number counts from 0, with blocking calls. They fail when the server ends,
    // and so do writes to a client that has gone.
    using service = std::function<ending(int socket, std::size_t number)>;

    explicit connection_threads(service serve);
    ~connection_threads();

    std::uint16_t port() const { return listener_.port(); }
    std::size_t count() const; // of all connections so far

private:
    struct connection {
        framework::plain_socket socket; // closed, under the lock, when it has been served
        std::jthread thread;
    };

    void accept_connections();
    void serve(connection& accepted, std::size_t number);

    const service serve_;
    framework::plain_listener listener_;
    mutable std::mutex lock_;
    std::list<connection> connections_;
    std::jthread acceptor_;
};

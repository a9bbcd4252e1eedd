// The other end of a connection: plain system sockets, which a test controls directly.
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

namespace framework {

class plain_socket {
public:
    explicit plain_socket(int descriptor = -1) : descriptor_(descriptor) {}
    plain_socket(plain_socket&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
    plain_socket& operator=(plain_socket other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        return *this;
    }
    ~plain_socket() {
        if (descriptor_ != -1) ::close(descriptor_);
    }

    int get() const { return descriptor_; }

    void send(std::string_view text) const {
        EXPECT_EQ(::send(descriptor_, text.data(), text.size(), MSG_NOSIGNAL), ssize_t(text.size()));
    }
    std::string receive(std::size_t size) const { // fewer bytes only at the end of the stream
        std::string text(size, '\0');
        text.resize(std::max<ssize_t>(0, ::recv(descriptor_, text.data(), size, MSG_WAITALL)));
        return text;
    }
    void reset() { // sends a TCP reset
        const linger at_once{1, 0};
        ::setsockopt(descriptor_, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
        *this = plain_socket();
    }

private:
    int descriptor_;
};

// A bound loopback port without a listener; the system chooses it unless one is given. Other programs cannot
// bind it, except for a server that is configured to listen there.
class reserved_port {
public:
    explicit reserved_port(const char* address = "127.0.0.1", std::uint16_t port = 0)
        : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        const int shared = 1;
        ::setsockopt(get(), SOL_SOCKET, SO_REUSEADDR, &shared, sizeof shared);
        sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {inet_addr(address)}};
        socklen_t length = sizeof place;
        auto* const generic = reinterpret_cast<sockaddr*>(&place);
        EXPECT_EQ(::bind(get(), generic, length), 0);
        EXPECT_EQ(::getsockname(get(), generic, &length), 0);
        port_ = ntohs(place.sin_port);
    }

    std::uint16_t port() const { return port_; }
    int get() const { return socket_.get(); }

private:
    plain_socket socket_;
    std::uint16_t port_;
};

class plain_listener : public reserved_port {
public:
    explicit plain_listener(const char* address = "127.0.0.1", std::uint16_t port = 0, int backlog = 100)
        : reserved_port(address, port) {
        EXPECT_EQ(::listen(get(), backlog), 0);
    }

    plain_socket accept() const { return plain_socket(::accept(get(), nullptr, nullptr)); }
};

// Returns a socket that is connected to a port of a loopback address, or one whose descriptor is -1.
inline plain_socket connect_to_loopback(std::uint16_t port, const char* address = "127.0.0.1") {
    plain_socket made(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {inet_addr(address)}};
    if (::connect(made.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0)
        return plain_socket();
    return made;
}

} // namespace framework

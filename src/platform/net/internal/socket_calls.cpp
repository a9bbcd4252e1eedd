#include "platform/net/internal/socket_calls.h"

#include "platform/net/internal/socket_object.h"

#include <algorithm>
#include <cerrno>

namespace platform {
namespace {

int error_of(int result) {
    return result < 0 ? errno : 0;
}

// An endpoint as a sockaddr.
class system_address {
public:
    explicit system_address(endpoint end) {
        address_.sin_family = AF_INET;
        address_.sin_addr.s_addr = end.address;
        address_.sin_port = htons(end.port);
    }
    operator const sockaddr*() const { return reinterpret_cast<const sockaddr*>(&address_); }

    static constexpr socklen_t size = sizeof(sockaddr_in);

private:
    sockaddr_in address_{};
};

} // namespace

endpoint from_system(const sockaddr_in& address) {
    return {address.sin_addr.s_addr, ntohs(address.sin_port)};
}

int set_option(int descriptor, int level, int option, int value) {
    return error_of(::setsockopt(descriptor, level, option, &value, sizeof value));
}

int bind(int descriptor, endpoint local) {
    return error_of(::bind(descriptor, system_address(local), system_address::size));
}

int connect(int descriptor, endpoint peer) {
    return error_of(::connect(descriptor, system_address(peer), system_address::size));
}

int disconnect(int descriptor) {
    const sockaddr nobody{.sa_family = AF_UNSPEC, .sa_data = {}};
    return error_of(::connect(descriptor, &nobody, sizeof nobody));
}

int listen(int descriptor, int backlog) {
    return error_of(::listen(descriptor, backlog));
}

int receive(int descriptor, void* data, std::size_t size, std::uint32_t& bytes) {
    const ssize_t received = ::recv(descriptor, data, size, 0);
    if (received < 0) return errno;
    bytes = static_cast<std::uint32_t>(received);
    return 0;
}

int send(int descriptor, const void* data, std::size_t size, std::uint32_t& bytes) {
    while (bytes < size) {
        const ssize_t sent =
            ::send(descriptor, static_cast<const char*>(data) + bytes, size - bytes, MSG_NOSIGNAL);
        if (sent < 0) return errno;
        bytes += static_cast<std::uint32_t>(sent);
    }
    return 0;
}

int receive_from(int descriptor, void* data, std::size_t size, std::uint32_t& bytes, endpoint& from) {
    sockaddr_in sender{};
    socklen_t length = sizeof sender;
    // With MSG_TRUNC the result is the datagram's full length, even if it was truncated.
    const ssize_t sent =
        ::recvfrom(descriptor, data, size, MSG_TRUNC, reinterpret_cast<sockaddr*>(&sender), &length);
    if (sent < 0) return errno;
    from = from_system(sender);
    bytes = static_cast<std::uint32_t>(std::min<std::size_t>(sent, size));
    return static_cast<std::size_t>(sent) > size ? EMSGSIZE : 0;
}

int send_to(int descriptor, const void* data, std::size_t size, std::uint32_t& bytes, endpoint to) {
    const ssize_t sent =
        ::sendto(descriptor, data, size, MSG_NOSIGNAL, system_address(to), system_address::size);
    if (sent < 0) return errno;
    bytes = static_cast<std::uint32_t>(sent);
    return 0;
}

int accept_from(int listener, accepted_socket& accepted) {
    sockaddr_in peer{};
    sockaddr_in local{};
    socklen_t length = sizeof peer;
    int descriptor;
    do {
        descriptor =
            ::accept4(listener, reinterpret_cast<sockaddr*>(&peer), &length, SOCK_NONBLOCK | SOCK_CLOEXEC);
    } while (descriptor < 0 && errno == ECONNABORTED); // the peer gave up before the accept
    if (descriptor < 0) return errno;
    length = sizeof local;
    ::getsockname(descriptor, reinterpret_cast<sockaddr*>(&local), &length);
    accepted = {socket_object::open(unique_descriptor(descriptor), socket_object::state::connected),
                from_system(local), from_system(peer)};
    return 0;
}

} // namespace platform

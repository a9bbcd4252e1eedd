#include "platform/socket_calls.h"

#include "platform/socket_object.h"

#include <algorithm>
#include <cerrno>

namespace platform {

sockaddr_in to_system(endpoint end) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = end.address;
    address.sin_port = htons(end.port);
    return address;
}

endpoint from_system(const sockaddr_in& address) {
    return {address.sin_addr.s_addr, ntohs(address.sin_port)};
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
    // With MSG_TRUNC the answer is the datagram's whole length, also when it was cut.
    const ssize_t sent =
        ::recvfrom(descriptor, data, size, MSG_TRUNC, reinterpret_cast<sockaddr*>(&sender), &length);
    if (sent < 0) return errno;
    from = from_system(sender);
    bytes = static_cast<std::uint32_t>(std::min<std::size_t>(sent, size));
    return static_cast<std::size_t>(sent) > size ? EMSGSIZE : 0;
}

int send_to(int descriptor, const void* data, std::size_t size, std::uint32_t& bytes, endpoint to) {
    const sockaddr_in address = to_system(to);
    const ssize_t sent = ::sendto(descriptor, data, size, MSG_NOSIGNAL,
                                  reinterpret_cast<const sockaddr*>(&address), sizeof address);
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
    } while (descriptor < 0 && errno == ECONNABORTED); // gone before anybody looked
    if (descriptor < 0) return errno;
    length = sizeof local;
    ::getsockname(descriptor, reinterpret_cast<sockaddr*>(&local), &length);
    accepted = {socket_object::open(unique_descriptor(descriptor), socket_object::state::connected),
                from_system(local), from_system(peer)};
    return 0;
}

int set_option(int descriptor, int level, int option, int value) {
    return ::setsockopt(descriptor, level, option, &value, sizeof value) == 0 ? 0 : errno;
}

} // namespace platform

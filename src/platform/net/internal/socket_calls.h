// Wrappers of the socket system calls; each returns 0 or an errno. Private to the platform layer.
#pragma once

#include "platform/net/socket.h"

#include <netinet/in.h>

namespace platform {

endpoint from_system(const sockaddr_in& address);

int set_option(int descriptor, int level, int option, int value);
int bind(int descriptor, endpoint local);
int connect(int descriptor, endpoint peer);
int disconnect(int descriptor);
int listen(int descriptor, int backlog);

// Stream calls. send resumes after the first `bytes` bytes and updates that count.
int receive(int descriptor, void* data, std::size_t size, std::uint32_t& bytes);
int send(int descriptor, const void* data, std::size_t size, std::uint32_t& bytes);
int accept_from(int listener, accepted_socket& accepted);

// Datagram calls. receive_from returns EMSGSIZE if the datagram was longer than the buffer.
int receive_from(int descriptor, void* data, std::size_t size, std::uint32_t& bytes, endpoint& from);
int send_to(int descriptor, const void* data, std::size_t size, std::uint32_t& bytes, endpoint to);

} // namespace platform

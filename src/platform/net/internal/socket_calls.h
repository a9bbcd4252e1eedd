// System calls on sockets, in our terms: each returns 0 or an errno. For this layer's own sources only.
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

// Streams. A send goes on behind the bytes that were sent before.
int receive(int descriptor, void* data, std::size_t size, std::uint32_t& bytes);
int send(int descriptor, const void* data, std::size_t size, std::uint32_t& bytes);
int accept_from(int listener, accepted_socket& accepted);

// Datagrams. EMSGSIZE when one was longer than the memory.
int receive_from(int descriptor, void* data, std::size_t size, std::uint32_t& bytes, endpoint& from);
int send_to(int descriptor, const void* data, std::size_t size, std::uint32_t& bytes, endpoint to);

} // namespace platform

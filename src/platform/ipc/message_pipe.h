// Whole messages between the processes of one user. A pipe is a name in a folder, at which one process
// answers the requests of any number of others.
#pragma once

#include "platform/handle.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

// The server's end. Creates the pipe in an existing folder, and replaces one that was left there by a process
// that has ended. Fails with socket_address_in_use if the pipe has a server already. The handle can be waited
// for: it is signalled while clients want something.
unique_handle create_message_pipe(std::string_view path);

// Answers one client's next request, if any waits. Returns false if the client does not get the reply,
// usually because it has given up. Never blocks: a client that does not take its replies is disconnected, and
// so is the one that has been silent longest when there are too many. The answer must not be empty. One
// thread at a time may call this.
bool answer_client(handle server, const std::function<std::string(std::string_view request)>& answer);

// A client's end. It can be used for any number of requests. Too many clients may be waiting for the server
// already; then this tries for the given time, and fails with socket_would_block.
unique_handle connect_message_pipe(std::string_view path, std::uint32_t milliseconds = 0);
bool send_message(handle client, std::string_view message);
// Fails with socket_timed_out if no message comes in time, and with broken_pipe if the server has
// disconnected.
std::optional<std::string> receive_message(handle client, std::uint32_t milliseconds);

} // namespace platform

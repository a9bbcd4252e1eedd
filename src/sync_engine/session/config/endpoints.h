// Where the service is. Each function reads the settings anew.
#pragma once

#include "plugin_support/transport/server_route.h"

namespace halvesta {

using plugin_support::server_address;

server_address command_server_address();
server_address register_server_address();
server_address web_server_address();
server_address ping_server_address(); // with its UDP port

// Returns true if commands are to travel over TLS.
bool commands_use_tls();
// Returns the command server's port for TLS.
std::uint16_t https_port();

} // namespace halvesta

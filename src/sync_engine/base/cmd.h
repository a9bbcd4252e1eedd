// Commands: the messages that the engine exchanges with the service.
#pragma once

#include "plugin_support/wire/cmd.h"

#include <cstdint>
#include <string>

namespace halvesta {

// The client's identity in commands, and their transport mode. The plug-in fills it in at its start, before
// it creates the first command.
struct client_record {
    std::string peer_id; // 16 characters
    std::uint32_t product_release_id = 0;
    bool wrap_with_http = true;
};
inline client_record this_client;

using plugin_support::cmd;

} // namespace halvesta

// The commands of the keep-alive link as datagrams.
#pragma once

#include "sync_engine/session/commands/session_commands.h"

#include <optional>
#include <variant>

namespace halvesta {

// What the ping server sends.
using server_datagram = std::variant<cmd_halvesta_keep_alive_resp, cmd_halvesta_svr_notify_update>;

// Returns the command as a datagram, scrambled with this type, or nullopt if it does not fit into one.
// Throws as cmd::encode does.
std::optional<std::string> encode_datagram(const cmd& command, std::int32_t scramble_type);

// Returns the command in a datagram, which may be scrambled, or nullopt if it holds none. Any thread may
// call.
std::optional<server_datagram> decode_datagram(std::string_view datagram);

} // namespace halvesta

/*
 * Sets the limits of the agent's TCP protocol and passes them, with the server, to the shared
 * command handler.
 */
#include "download/tracker_agent/transport/tcp_transport.h"

#include "plugin_support/wire/packet.h"

namespace corvale {
namespace {

using plugin_support::packet;

constexpr std::size_t mebibyte = 1 << 20;
// A bare command and its header together fill at most 1 MiB.
constexpr plugin_support::command_protocol agent_protocol{
    .header_length = packet::head_length,
    .max_bare_length = mebibyte - packet::head_length,
    .max_wrapped_length = 16 * mebibyte,
    .uses_proxy_connection = false,
};

} // namespace

cmd_tcp_handler::cmd_tcp_handler(server_address server)
    : plugin_support::cmd_tcp_handler(agent_protocol), server_(std::move(server)) {}

} // namespace corvale

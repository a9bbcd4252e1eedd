/*
 * Bridges command_transport and the plugin's shared TCP command handler. Calls from the sender go
 * down to the base class, and its three outcomes come back through private overrides that pass
 * them to the client.
 */
#pragma once

#include "download/tracker_agent/transport/agent_proxy.h"
#include "download/tracker_agent/transport/command_transport.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/transport/cmd_tcp_handler.h"

namespace corvale {

using plugin_support::request_failure;
using plugin_support::server_address;

// Sends commands to one server, through the proxy that the agent has at the time.
class cmd_tcp_handler : public plugin_support::cmd_tcp_handler {
protected:
    explicit cmd_tcp_handler(server_address server);

private:
    // Reads module_proxy anew at each call, so a proxy that has been replaced counts from the next
    // route on.
    plugin_support::server_route choose_route() const final { return {server_, module_proxy.get()}; }

    const server_address server_;
};

// Sends a sender's commands over TCP.
class tcp_transport final : public command_transport, private cmd_tcp_handler {
public:
    // Keeps a reference to the client, which must outlive the transport.
    tcp_transport(server_address server, client& client)
        : cmd_tcp_handler(std::move(server)), client_(client) {}

    void send(const plugin_support::cmd& command) override {
        debug_assert(!is_busy());
        send_command(command);
    }
    void abort() override { reset(); }
    void disconnect() override { close_connection(); }

private:
    void on_response(const plugin_support::cmd& response) override { client_.on_response(&response); }
    void on_no_response() override { client_.on_response(nullptr); }
    void on_failure(const request_failure& failure) override { client_.on_error(failure.to_string()); }

    client& client_;
};

} // namespace corvale

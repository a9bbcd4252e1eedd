#pragma once

#include "plugin_support/transport/request_transport.h"
#include "plugin_support/wire/cmd.h"

namespace plugin_support {

// What differs between the protocols that a cmd_tcp_handler carries.
struct command_protocol {
    std::size_t header_length = 0; // of a command; it ends with the big-endian 32-bit length of the rest
    std::size_t max_bare_length = reply_reader::max_announced_length;    // of the rest of a response
    std::size_t max_wrapped_length = reply_reader::max_announced_length; // of a response inside HTTP
    std::string_view cookie;           // of the HTTP request around a command; empty for none
    bool needs_status_200 = true;      // of the HTTP reply; otherwise any status will do
    bool uses_proxy_connection = true; // names the connection's header "Proxy-Connection" to an HTTP proxy
};

// Sends a command to a server and decodes its response. The command is wrapped in an HTTP request if it asks
// for that, and always through a proxy. on_response and on_failure are as free as request_transport says.
class cmd_tcp_handler : public request_transport {
protected:
    explicit cmd_tcp_handler(const command_protocol& protocol) : protocol_(protocol) {}

    // Sends a command, without keeping a reference to it. Does nothing while busy.
    void send_command(const cmd& command);

    // Returns the route for the next command.
    virtual server_route choose_route() const = 0;
    // Receives what the command's create_response made. It lives until this call returns.
    virtual void on_response(const cmd& response) = 0;
    // Called in place of on_response when a command that has no response is sent.
    virtual void on_no_response() {}

private:
    reply_reader make_reader() const;
    std::string make_head() final;
    void on_reply(std::string content) final;

    const command_protocol protocol_;
    std::optional<std::size_t> wrapped_length_; // of the command under way, if it is wrapped
    std::unique_ptr<cmd> response_;             // null if the command has none
};

} // namespace plugin_support

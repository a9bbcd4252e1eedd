#pragma once

#include "download/tracker_agent/transport/command_transport.h"
#include "interfaces/frame/asyn_udp_socket.h"
#include "plugin_support/framework_client/asyn_dns.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/timeout_handler.h"
#include "plugin_support/transport/server_route.h"

#include <optional>

namespace corvale {

using plugin_support::asyn_io_operation;
using plugin_support::server_address;

// Sends each seed command as one datagram, again when no reply comes in time, and takes only the server's own
// datagrams for a reply.
class cmd_udp_handler final : public command_transport,
                              private plugin_support::asyn_io_handler,
                              private plugin_support::timeout_handler {
public:
    static constexpr std::size_t max_datagram_length = 1024;

    // Throws a socket_exception if no socket can be bound.
    cmd_udp_handler(server_address server, client& client);
    ~cmd_udp_handler() override { end_exchange(); }

    // The command must be a pseed_command in the form for datagrams.
    void send(const plugin_support::cmd& command) override;
    void abort() override { end_exchange(); }
    void disconnect() override {}

private:
    struct exchange {
        std::uint32_t sequence = 0;
        std::uint32_t length = 0;                      // of the datagram
        std::unique_ptr<plugin_support::cmd> response; // null if the command has none
        std::int32_t sends_left = 0;                   // with the one under way
        bool is_write_pending = false;
        asyn_io_operation* sending = nullptr; // its buffer holds the datagram
        bool is_read_pending = false;
        asyn_io_operation* receiving = nullptr; // null until the datagram was sent
    };

    void open_socket();
    void prepare(const plugin_support::cmd& command);
    void resolve();
    void transmit();
    void receive();

    void on_io_complete(asyn_io_operation* operation) override;
    void on_timeout(std::uint32_t timer_id) override;
    void on_resolved();
    void on_sent(std::int32_t error);
    void on_datagram(std::string_view bytes);
    bool is_from_server(const asyn_io_operation& operation) const;

    void end_exchange();
    void fail(const std::string& reason);

    const server_address server_;
    client& client_;
    std::uint32_t address_;          // of the server, in network byte order; INADDR_NONE until it is known
    com_ptr<IAsynUdpSocket> socket_; // for one command, since replies to it may come late
    std::optional<exchange> exchange_;
    std::optional<plugin_support::asyn_dns> resolver_;
    asyn_io_operation* resolving_ = nullptr;
};

} // namespace corvale

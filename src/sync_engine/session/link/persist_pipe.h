#pragma once

#include "plugin_support/framework_client/asyn_message_handler.h"
#include "plugin_support/framework_client/timeout_handler.h"
#include "plugin_support/host_access/zu_data.h"
#include "sync_engine/session/commands/session_commands.h"
#include "sync_engine/session/link/asyn_dns_handler.h"
#include "sync_engine/session/link/udp_socket_portal.h"

#include <vector>

namespace halvesta {

// The keep-alive link: stays registered with the ping server over UDP from the first log-in on, so that the
// server can announce changes of the account at any time. While the server is silent, it tries the server's
// ports in turn, renews its own socket and resolves the server's name anew. Frame thread only.
class persist_pipe final : private plugin_support::timeout_handler,
                           private plugin_support::asyn_message_handler {
public:
    // Reads its settings and opens the socket. `on_update` is called once for each new update notice.
    explicit persist_pipe(std::function<void()> on_update);
    ~persist_pipe() override;

    // Registers this session. `session_id` is the bytes of the log-in's answer.
    void on_login(std::string session_id, std::uint64_t user_id);
    // Logs out, and stays silent until the next log-in.
    void on_shutdown();

    // Registers the session, wherever this computer is now.
    void send_keep_alive();
    // Returns the server's address in network byte order, once it is known.
    std::optional<std::uint32_t> server_address() const { return server_address_; }

    // Gives the record its name and the link's counters.
    void report_statistics(plugin_support::zu_data& record) const;
    void clear_statistics() { counters_ = {}; }

private:
    struct counters {
        std::uint64_t ping = 0; // keep-alives
        std::uint64_t ping_resp = 0;
        std::uint64_t notify_update = 0;
        std::uint64_t ping_fatal = 0; // new sockets
    };

    void on_timeout(std::uint32_t timer_id) override;
    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;

    void open_portal();
    void on_packet(platform::endpoint from, std::string_view datagram); // on the portal's thread
    void on_resolved(std::optional<std::uint32_t> address);
    void on_answer(const cmd_halvesta_keep_alive_resp& answer, platform::endpoint sender);
    void on_notice(const update_notice& notice);
    void check_silence();

    void send_logout();
    void send_notice_answer(std::uint32_t number);
    void send(const cmd& command);
    platform::endpoint server() const { return {*server_address_, server_ports_.front()}; }

    const std::function<void()> on_update_;
    const p2p_traversal_config config_ = p2p_traversal_config::load();
    const std::int32_t scramble_type_;

    bool active_ = false; // from the first log-in until the shutdown
    std::string session_id_;
    std::uint64_t user_id_ = 0;

    asyn_dns_handler dns_handler_;
    std::optional<std::uint32_t> server_address_; // network byte order
    std::vector<std::uint16_t> server_ports_;     // never empty; the first one is in use

    std::uint32_t last_keep_alive_ = 0; // its sequence number

    std::uint32_t last_activity_ = 0; // the tick from which silence counts
    bool was_silent_ = false;         // for a whole period already, with this socket
    std::uint32_t last_notice_number_ = 0;
    counters counters_;

    std::uint32_t bind_counter_ = 0;            // where in the sequence of local ports the next socket begins
    std::unique_ptr<udp_socket_portal> portal_; // null if it could not be opened
};

} // namespace halvesta

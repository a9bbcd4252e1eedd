#pragma once

#include "download/tracker_agent/senders/caller_command.h"
#include "download/tracker_agent/transport/tcp_transport.h"
#include "interfaces/servers/command_sender.h"
#include "platform/com/com_object.h"
#include "plugin_support/base/failure_log.h"
#include "plugin_support/framework_client/frame_mailbox.h"

#include <list>
#include <unordered_map>

namespace corvale {

// Sends commands of one kind to one server, one after the other. Callers may send, cancel, close and release
// it in their events, and keep it for longer than the agent is loaded. Frame thread only.
class CCommandSender final : public platform::com_object<ICommandSender>, private command_transport::client {
public:
    // Throws a socket_exception if the kind needs a socket that cannot be bound.
    CCommandSender(sender_kind kind, const server_address& server);
    ~CCommandSender() override;

    // Closes all senders for good, since the frame that they work on is about to go.
    static void shut_down_all();

    HRESULT Open() override;
    HRESULT Close() override;
    HRESULT Send(IUnknown* command, bool at_front) override;
    HRESULT Cancel(IUnknown* command) override;

private:
    using queue = std::list<std::unique_ptr<caller_command>>;

    void shut_down();
    void send_next();
    void end_command(std::int32_t result, ICommand* response);

    void on_response(const cmd* response) override;
    void on_error(const std::string& reason) override;

    const sender_kind kind_;
    const bool has_server_; // otherwise every command fails, and that is no news
    plugin_support::failure_log log_;
    bool is_open_ = false;
    bool is_sending_ = false;                 // send_next is running
    std::unique_ptr<caller_command> current_; // under way; null if there is none
    queue waiting_;
    std::unordered_map<ICommand*, queue::iterator> places_; // in waiting_
    std::optional<plugin_support::frame_mailbox> mailbox_;  // while it is open
    std::unique_ptr<command_transport> transport_;          // null once it is shut down
};

} // namespace corvale

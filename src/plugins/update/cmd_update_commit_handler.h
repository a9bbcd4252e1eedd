#pragma once

#include "plugin_support/transport/cmd_tcp_handler.h"
#include "plugins/update/update_command.h"
#include "plugins/update/updater.h"

namespace quorel {

// Asks the update server whether there is an update, and starts the updater if the answer calls for it. Frame
// thread only.
class cmd_update_commit_handler final : plugin_support::cmd_tcp_handler {
public:
    // Reads the server's address from the settings. The context must outlive the handler.
    cmd_update_commit_handler(const std::string& peer_id, const update_context& context);

    // Does nothing while a query is under way.
    void start(update_mode mode);

private:
    plugin_support::server_route choose_route() const override { return server_; }
    void on_response(const plugin_support::cmd& response) override;
    void on_failure(const plugin_support::request_failure& failure) override;
    void finish(const std::optional<updater_options>& next) const;

    const update_context& context_;
    const plugin_support::server_route server_; // without the user's proxy
    cmd_update_commit request_;
    update_mode mode_ = update_mode::automatic; // of the current query
    int timeouts_ = 0;                          // of all queries
};

} // namespace quorel

#pragma once

#include "download/tracker_agent/config/getconfig_commands.h"
#include "download/tracker_agent/transport/tcp_transport.h"
#include "plugin_support/base/failure_log.h"

#include <optional>

namespace corvale {

// Asks the configuration server once for this peer's configuration, and stores it. It waits until a peer info
// service is there, tries a failed request again three times, and begins anew after five minutes.
class config_tcp_handler final : private cmd_tcp_handler {
public:
    config_tcp_handler();

    // Begins the request that waits for the peer info service, if one does.
    void on_peer_info();

private:
    enum timer : std::uint32_t { timer_retry = 0, timer_request = 1, timer_limit = 2 };
    // The kinds of failures that the server counts.
    enum class error_type { not_sent = 0, no_answer = 1, refused = 2 };

    void on_timeout(std::uint32_t timer_id) override;
    void on_response(const plugin_support::cmd& response) override;
    void on_failure(const request_failure& failure) override;

    void begin();
    void send();
    void store(const cmd_getconfig_resp& configuration);
    void give_up(error_type type, std::int32_t code);
    void report_failure(error_type type, std::int32_t code) const;

    std::optional<cmd_getconfig> request_; // until it is answered or given up
    bool awaits_peer_info_ = false;
    int retries_left_ = 0;
    int failures_ = 0; // of this run
    plugin_support::failure_log log_{"asking for the peer's configuration"};
};

} // namespace corvale

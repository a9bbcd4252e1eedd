#pragma once

#include "plugin_support/transport/request_transport.h"
#include "sync_engine/session/config/endpoints.h"
#include "sync_engine/session/config/proxy_settings.h"

#include <vector>

namespace halvesta {

using plugin_support::request_failure;

// What all HTTP requests of the engine go through.
struct http_context {
    const proxy_settings& proxy;
    ISpeedLimit* upload_limiter = nullptr; // null for no limit
};

// The base class of the engine's HTTP clients, without TLS. on_reply receives the body of any reply that has
// a "Content-Length", whatever its status; chunks and redirections are unknown. request_transport says how it
// calls back and how a request gets a deadline.
class http_data_handler : public plugin_support::request_transport {
protected:
    http_data_handler(server_address server, const http_context& context);

    // Each starts a request on an idle handler. The path includes the query, and is escaped already.
    void start_get(std::string_view path);
    void start_post(std::string_view path, std::string body, std::vector<std::string> cookies = {});

private:
    plugin_support::server_route choose_route() const { return {server_, proxy_.load()}; }
    std::string make_head() final { return std::move(head_); }

    const server_address server_;
    const proxy_settings& proxy_;
    std::string head_; // until the connection stands
};

} // namespace halvesta

#include "sync_engine/session/handlers/update_handlers.h"

namespace halvesta {
namespace {

constexpr command_terms ping_terms{.name = "ping", .timeout = 15'000, .counter_prefix = 325};
constexpr command_terms update_terms{.name = "update", .timeout = 180'000, .counter_prefix = 326};

} // namespace

bool asks_for_new_login(const ping_answer& answer) {
    return !answer.server_address.empty() && answer.server_address != "0.0.0.0";
}

cmd_halvesta_ping_handler::cmd_halvesta_ping_handler(const proxy_settings& proxy, ping_listener& listener)
    : response_handler(ping_terms, proxy), listener_(listener) {}

void cmd_halvesta_ping_handler::send(const std::string& session_id, std::int32_t root_version) {
    if (is_busy()) return;
    request_.session_id = session_id;
    request_.root_version = root_version;
    send_with_timeout(request_);
}

cmd_halvesta_update_handler::cmd_halvesta_update_handler(const proxy_settings& proxy,
                                                         update_listener& listener)
    : response_handler(update_terms, proxy), listener_(listener) {}

void cmd_halvesta_update_handler::send(const std::string& session_id, std::int32_t root_version,
                                       std::uint8_t flag) {
    request_.session_id = session_id;
    request_.root_version = root_version;
    request_.flag = flag;
    send_with_timeout(request_);
}

} // namespace halvesta

#include "sync_engine/session/handlers/upload_check_handler.h"

#include "plugin_support/base/assertion.h"

namespace halvesta {
namespace {

constexpr command_terms check_terms{.name = "upload check", .timeout = 180'000, .keeps_connection = true};
constexpr std::uint32_t idle_time = 5'000;

} // namespace

cmd_halvesta_upload_in_sec_handler::cmd_halvesta_upload_in_sec_handler(server_address server,
                                                                       const proxy_settings& proxy,
                                                                       upload_check_listener& listener)
    : response_handler(check_terms, proxy, std::move(server)), listener_(listener) {}

void cmd_halvesta_upload_in_sec_handler::send(std::vector<upload_in_sec_item> files) {
    debug_assert(!is_busy());
    kill_timer(timer_idle);
    cmd_halvesta_upload_in_sec request;
    request.files = std::move(files);
    send_with_timeout(request);
}

void cmd_halvesta_upload_in_sec_handler::on_ok(const cmd_halvesta_upload_in_sec_resp& response) {
    restart_timer(timer_idle, idle_time, false);
    listener_.on_check_ok(response);
}

void cmd_halvesta_upload_in_sec_handler::on_failed(command_failure failure,
                                                   const cmd_halvesta_upload_in_sec_resp*) {
    restart_timer(timer_idle, idle_time, false);
    listener_.on_check_failed(failure);
}

void cmd_halvesta_upload_in_sec_handler::on_timeout(std::uint32_t timer_id) {
    timer_id == timer_idle ? close_connection() : response_handler::on_timeout(timer_id);
}

} // namespace halvesta

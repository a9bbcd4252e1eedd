#include "sync_engine/session/handlers/command_handler.h"

#include "sync_engine/session/handlers/stat_counters.h"

namespace halvesta {
namespace {

using plugin_support::request_error;

constexpr plugin_support::command_protocol sync_protocol{.header_length = ssr_command::header_length,
                                                         .cookie = "protocoltype=0;type=1"};

// The two digits that follow a command's prefix in its event codes.
enum event : std::uint32_t { event_ok = 1, event_failed = 2, event_timed_out = 3 };

} // namespace

command_handler::command_handler(const command_terms& terms, const proxy_settings& proxy,
                                 server_address server)
    : cmd_tcp_handler(sync_protocol), terms_(terms), proxy_(proxy), server_(std::move(server)),
      uses_tls_(commands_use_tls()), log_(std::string("the ") + terms.name + " command") {}

plugin_support::server_route command_handler::choose_route() const {
    plugin_support::server_route route{server_, proxy_.load()};
    route.is_tls = uses_tls_ && !route.has_http_proxy();
    if (route.is_tls) route.server.port = https_port();
    return route;
}

void command_handler::send_with_timeout(const cmd& command) {
    restart_timer(timer_answer, terms_.timeout, false);
    send_command(command);
}

bool command_handler::note_result(std::uint16_t result) {
    if (!terms_.keeps_connection) close_connection();
    if (result == 0) {
        count_event(event_ok);
        log_.note_success();
    } else {
        if (terms_.counter_prefix != 0) count_server_code(terms_.counter_prefix, result);
        log_.note_failure("the server's result is " + std::to_string(result));
    }
    return result == 0;
}

command_failure command_handler::note_failure(const request_failure& failure) {
    count_failure(failure);
    log_.note_failure(failure.to_string());
    if (failure.code == request_error::timed_out) return command_failure::timed_out;
    return is_server_unreachable(failure) ? command_failure::unreachable : command_failure::failed;
}

void command_handler::count_failure(const request_failure& failure) {
    count_event(failure.code == request_error::timed_out ? event_timed_out : event_failed);
}

void command_handler::count_event(std::uint32_t last_digits) const {
    if (terms_.counter_prefix != 0) count_stat_code(terms_.counter_prefix * 100 + last_digits);
}

} // namespace halvesta

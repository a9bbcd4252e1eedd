#include "sync_engine/session/handlers/login_handlers.h"

#include "sync_engine/session/config/endpoints.h"

namespace halvesta {
namespace {

using plugin_support::request_error;
using plugin_support::request_stage;

constexpr command_terms getstring_terms{.name = "getstring", .timeout = 10'000, .counter_prefix = 323};
constexpr command_terms login_terms{.name = "login", .timeout = 10'000, .counter_prefix = 324};
constexpr command_terms authcode_terms{.name = "authcode", .timeout = 15'000, .counter_prefix = 328};

constexpr std::uint16_t probe_port = 80;

// The two digits that follow getstring's prefix in its event codes.
enum getstring_event : std::uint32_t {
    server_unreachable = 2,
    network_unreachable = 3,
    send_failed = 4,
    receive_failed = 5,
    decoding_failed = 6,
    server_connect_timed_out = 7,
    network_connect_timed_out = 8,
    timed_out_before_reply = 9,
    timed_out_within_reply = 10,
};

getstring_event event_of(const request_failure& failure, bool probe_has_connected) {
    const bool timed_out = failure.code == request_error::timed_out;
    const bool is_connected = failure.stage > request_stage::connecting;
    if (timed_out && is_connected)
        return failure.received_total == 0 ? timed_out_before_reply : timed_out_within_reply;
    if (timed_out) return probe_has_connected ? server_connect_timed_out : network_connect_timed_out;
    switch (failure.stage) {
    case request_stage::sending: return send_failed;
    case request_stage::receiving: return receive_failed;
    case request_stage::decoding: return decoding_failed;
    default: return probe_has_connected ? server_unreachable : network_unreachable;
    }
}

sync_result sync_result_of(command_failure failure) {
    if (failure == command_failure::server_error) return sync_result::server_error;
    return failure == command_failure::timed_out ? sync_result::timed_out : sync_result::unreachable;
}

auth_result auth_result_of(command_failure failure) {
    if (failure == command_failure::server_error) return auth_result::server_error;
    return failure == command_failure::timed_out ? auth_result::timed_out : auth_result::failed;
}

} // namespace

cmd_halvesta_getstring_handler::cmd_halvesta_getstring_handler(const proxy_settings& proxy,
                                                               login_listener& listener)
    : response_handler(getstring_terms, proxy), listener_(listener) {}

void cmd_halvesta_getstring_handler::send(const std::string& user_name, const std::string& password_digest) {
    if (is_busy()) return;
    request_.user_name = user_name;
    request_.session_key = password_digest;
    probe_.start(web_server_address().host, probe_port);
    send_with_timeout(request_);
}

void cmd_halvesta_getstring_handler::reset() {
    probe_.reset();
    response_handler::reset();
}

void cmd_halvesta_getstring_handler::on_ok(const cmd_halvesta_getstring_resp& response) {
    probe_.reset();
    listener_.on_getstring_ok(response);
}

void cmd_halvesta_getstring_handler::on_failed(command_failure failure,
                                               const cmd_halvesta_getstring_resp* response) {
    probe_.reset();
    listener_.on_getstring_failed(sync_result_of(failure), response);
}

// The response is encrypted with the account's password, so a wrong one shows as a wrong checksum.
void cmd_halvesta_getstring_handler::on_failure(const request_failure& failure) {
    if (failure.code != request_error::bad_checksum) return response_handler::on_failure(failure);
    note_failure(failure);
    probe_.reset();
    listener_.on_getstring_failed(sync_result::refused, nullptr);
}

void cmd_halvesta_getstring_handler::count_failure(const request_failure& failure) {
    if (failure.code == request_error::bad_checksum) return; // the user's mistake
    count_event(event_of(failure, probe_.state() == connect_tester::states::connected));
}

cmd_halvesta_login_handler::cmd_halvesta_login_handler(const proxy_settings& proxy, login_listener& listener)
    : response_handler(login_terms, proxy), listener_(listener) {}

void cmd_halvesta_login_handler::send(const std::string& token) {
    if (is_busy()) return;
    request_.token = token;
    send_with_timeout(request_);
}

void cmd_halvesta_login_handler::on_failed(command_failure failure, const cmd_halvesta_login_resp* response) {
    listener_.on_login_failed(sync_result_of(failure), response);
}

cmd_halvesta_authcode_handler::cmd_halvesta_authcode_handler(const proxy_settings& proxy,
                                                             authcode_listener& listener)
    : response_handler(authcode_terms, proxy), listener_(listener) {}

void cmd_halvesta_authcode_handler::send(const std::string& session_id) {
    if (is_busy()) return;
    request_.session_id = session_id;
    send_with_timeout(request_);
}

void cmd_halvesta_authcode_handler::on_failed(command_failure failure,
                                              const cmd_halvesta_authcode_resp* response) {
    listener_.on_authcode_result(auth_result_of(failure), response);
}

} // namespace halvesta

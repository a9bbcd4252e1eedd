#include "sync_engine/session/dispatcher/account_session.h"

#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/session/commands/server_results.h"

namespace halvesta {
namespace {

sync_result map_server_error(std::uint16_t result) {
    switch (result) {
    case result_account_invalid: return sync_result::account_invalid;
    case result_wrong_credentials: return sync_result::refused;
    default: return sync_result::server_error;
    }
}

} // namespace

account_session::account_session(const proxy_settings& proxy, engine_events& events, status_reporter& status,
                                 listener& owner)
    : events_(events), status_(status), owner_(owner), getstring_handler_(proxy, *this),
      login_handler_(proxy, *this), authcode_handler_(proxy, *this) {}

account_session::~account_session() {
    forget(); // the library, and with it the commands' key, may stay loaded
}

void account_session::login(login_request request) {
    if (!logging_in()) credentials_ = std::move(request);
    renew(true);
}

void account_session::renew(bool wants_ping) {
    status_.notify_login_started();
    begin_login(wants_ping);
}

void account_session::begin_login(bool wants_ping) {
    if (!credentials_) return; // a sink has opened another account
    if (logging_in()) {
        round_.wants_ping |= wants_ping;
        return;
    }
    round_ = {.wants_ping = wants_ping};
    step_start_ = platform::tick();
    getstring_handler_.send(credentials_->user_name, credentials_->digest);
}

void account_session::on_getstring_ok(const getstring_answer& response) {
    const std::uint32_t now = platform::tick();
    round_.getstring_duration = now - std::exchange(step_start_, now);
    user_id_ = response.user_id;
    logged_in_ = false;
    debug_assert(!login_handler_.is_busy());
    login_handler_.send(response.token);
    owner_.on_login_sent();
}

void account_session::on_login_ok(const login_answer& response) {
    round_.login_duration = platform::tick() - step_start_;
    session_id_ = response.session_id;
    file_server_url_ = response.download_url;
    logged_in_ = true;
    owner_.on_logged_in(response, round_);
}

void account_session::on_getstring_failed(sync_result code, const getstring_answer* response) {
    notify_failure(response ? map_server_error(response->result) : code);
}

void account_session::on_login_failed(sync_result code, const login_answer* response) {
    notify_failure(response ? map_server_error(response->result) : code);
}

void account_session::notify_failure(sync_result result) {
    logged_in_ = false;
    status_.notify_sync_result(result);
}

void account_session::forget() {
    getstring_handler_.reset();
    login_handler_.reset();
    authcode_handler_.reset();
    credentials_.reset();
    user_id_ = 0;
    session_id_.clear();
    file_server_url_.clear();
    logged_in_ = false;
    set_user_id(0);
    set_session_key({});
}

void account_session::on_authcode_ok(const authcode_answer& response) {
    events_.FireAuthCode(auth_result::ok, hex_encode(session_id_), user_id_, hex_encode(response.code));
}

void account_session::on_authcode_result(auth_result code, const authcode_answer* response) {
    if (response && is_session_lost(response->result)) owner_.on_session_in_doubt();
    events_.FireAuthCode(code, {}, 0, {});
}

} // namespace halvesta

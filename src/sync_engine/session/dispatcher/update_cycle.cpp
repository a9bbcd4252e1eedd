#include "sync_engine/session/dispatcher/update_cycle.h"

#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/session/commands/server_results.h"

namespace halvesta {
namespace {

enum timer : std::uint32_t { timer_retry = 411 };
constexpr std::uint32_t retry_delay = 20'000; // in milliseconds
constexpr std::uint32_t max_delays = 3;       // between two pings, while all fail
constexpr std::uint32_t renewal_period = 60'000;
constexpr std::uint32_t max_unconfirmed_merges = 3; // a backup may follow another at once

} // namespace

update_cycle::update_cycle(const proxy_settings& proxy, const account_data& account, account_session& session,
                           status_reporter& status, listener& owner)
    : account_(account), session_(session), status_(status), owner_(owner),
      last_renewal_(platform::tick() - renewal_period), last_refusal_(platform::tick() - retry_delay),
      ping_handler_(proxy, *this), update_handler_(proxy, *this) {}

void update_cycle::reset() {
    ping_handler_.reset();
    update_handler_.reset();
    kill_timers();
    note_answer();
    owed_ping_.reset();
    last_refusal_ = platform::tick() - retry_delay;
    update_deferred_ = false;
}

void update_cycle::reconnect() {
    reset();
    is_service_away_ = true;
    send_ping();
}

void update_cycle::note_answer() {
    failed_pings_ = 0;
    is_service_away_ = false;
}

bool update_cycle::can_send() const {
    return account_.is_open() && !session_.session_id().empty() && !is_busy();
}

// A service that refuses even new sessions refuses transfers, too, and each of these wants a ping.
void update_cycle::want_ping(ping_reason reason) {
    if (account_.sync_root().empty()) return;
    const std::uint32_t since_refusal = platform::tick() - last_refusal_;
    if (reason != ping_reason::login && since_refusal < retry_delay) {
        set_timer(timer_retry, retry_delay - since_refusal, false); // unless it is set already
        return;
    }
    owed_ping_ = std::max(owed_ping_, std::optional(reason));
    send_owed_ping();
}

// Pings go on while the service is away, and must not become more frequent.
void update_cycle::on_file_server_lost() {
    const bool is_due = platform::tick() - last_renewal_ >= renewal_period;
    if (is_due && !is_service_away_) want_ping(ping_reason::file_server_lost);
}

void update_cycle::send_owed_ping() {
    if (!owed_ping_ || !can_send()) return;
    last_ping_ = {session_.session_id(), account_.known_version(), *std::exchange(owed_ping_, std::nullopt)};
    ping_handler_.send(last_ping_.session_id, last_ping_.root_version);
    owner_.on_request_sent();
}

// An update goes before an owed ping, so that a stream of notices cannot starve it.
void update_cycle::on_ping_ok(const ping_answer& response) {
    debug_assert(!update_handler_.is_busy());
    const sent_ping ping = last_ping_;
    note_answer();
    answered_version_ = response.root_version;
    status_.set_display_value(response.display);
    if (response.root_version >= account_.known_version())
        owner_.set_space(response.total_space, response.used_space);

    if (!asks_for_new_login(response)) {
        if (has_gone_back(ping, response.root_version)) {
            if (owner_.on_service_went_back()) {
                ++unconfirmed_merges_;
                send_ping();
            }
        } else if (response.root_version > account_.root_version()) {
            request_update();
        }
    } else if (ping.session_id == session_.session_id()) {
        session_.begin_login(note_refusal());
    } else {
        repeat_with_new_session(ping);
    }
    const bool seeks_file_server = ping.reason == ping_reason::file_server_lost;
    if (seeks_file_server) last_renewal_ = platform::tick();
    // A refusal has logged the account out, and anybody can send one. The service still has the session.
    if (seeks_file_server || !session_.logged_in()) session_.begin_login(seeks_file_server);
    send_owed_ping();
}

void update_cycle::on_ping_failed(command_failure, const ping_answer* response) {
    if (response && on_ping_refused(response->result)) {
        note_answer();
        return send_owed_ping();
    }
    // An owed ping waits as well: sent at once, it would most likely fail for the same reason.
    if (++failed_pings_ > 1) is_service_away_ = true;
    restart_timer(timer_retry, std::min(failed_pings_, max_delays) * retry_delay, false);
}

// Returns false for a fault of the service that is not about the account or its session.
bool update_cycle::on_ping_refused(std::uint16_t result) {
    if (last_ping_.session_id != session_.session_id())
        repeat_with_new_session(last_ping_);
    else if (result == result_wrong_credentials || result == result_credentials_outdated)
        session_.notify_failure(sync_result::refused);
    else if (is_session_lost(result))
        session_.renew(note_refusal());
    else
        return false;
    return true;
}

// Notes that the session of the last ping was refused. Returns true if the next log-in wants a ping.
bool update_cycle::note_refusal() {
    const bool is_new_session = last_ping_.reason == ping_reason::login;
    if (is_new_session) last_refusal_ = platform::tick();
    return !is_new_session;
}

// The log-in that the ping's answer calls for has overtaken it, and may have wanted no ping of its own.
void update_cycle::repeat_with_new_session(const sent_ping& ping) {
    if (ping.reason != ping_reason::login) send_ping_after_login();
}

// Compares with the version that the ping carried: the answer to a commit may have brought a newer one since.
bool update_cycle::has_gone_back(const sent_ping& ping, std::int32_t answered) {
    if (ping.root_version == 0) return false;
    if (answered < ping.root_version) return unconfirmed_merges_ < max_unconfirmed_merges;
    unconfirmed_merges_ = 0;
    return false;
}

void update_cycle::request_update() {
    if (!updates_allowed_ || !can_send()) return;
    if (owner_.is_committing()) {
        update_deferred_ = true;
        return;
    }
    update_handler_.send(session_.session_id(), account_.root_version());
    owner_.on_request_sent();
}

void update_cycle::on_commit_ended() {
    if (std::exchange(update_deferred_, false)) send_ping();
}

void update_cycle::on_update_ok(const update_answer& response) {
    if (!owner_.apply_update(response))
        restart_timer(timer_retry, retry_delay, false);
    else if (unconfirmed_merges_ > 0 && response.root_version > 0)
        send_ping();
    send_owed_ping();
    // Last, since a sink may have the engine start over: the update would hide the news that it asks for.
    owner_.set_space(response.total_space, response.used_space);
}

void update_cycle::on_update_failed(command_failure, const update_answer*) {
    restart_timer(timer_retry, retry_delay, false);
    send_owed_ping();
}

void update_cycle::on_timeout(std::uint32_t) {
    send_ping();
}

} // namespace halvesta

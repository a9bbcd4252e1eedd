#pragma once

#include "sync_engine/session/dispatcher/login_request.h"
#include "sync_engine/session/dispatcher/status_reporter.h"
#include "sync_engine/session/handlers/login_handlers.h"

namespace halvesta {

// How a successful log-in went.
struct login_round {
    std::uint32_t getstring_duration = 0; // in milliseconds
    std::uint32_t login_duration = 0;
    bool wants_ping = true; // false if the ping after the previous log-in is what caused it
};

// Who is logged in. A log-in is two commands, getstring and login, and only one runs at a time. The old
// session's id stays in use until a new log-in has succeeded. A failed log-in is not repeated: the program
// decides that. Frame thread only.
class account_session final : private login_listener, private authcode_listener {
public:
    class listener {
    public:
        // The second step has begun, during which the account counts as logged out.
        virtual void on_login_sent() = 0;
        virtual void on_logged_in(const login_answer& answer, login_round round) = 0;
        // The service has refused the session for an auth code.
        virtual void on_session_in_doubt() = 0;

    protected:
        ~listener() = default;
    };

    account_session(const proxy_settings& proxy, engine_events& events, status_reporter& status,
                    listener& owner);
    ~account_session();

    // Starts a log-in, unless one is under way.
    void login(login_request request);
    // Both log in again with the same credentials; only the first tells the program that it begins.
    // `wants_ping` comes back in the login_round.
    void renew(bool wants_ping);
    void begin_login(bool wants_ping);
    // Marks the account as logged out, and tells the program why.
    void notify_failure(sync_result result);
    // Drops the credentials, the session and every request under way.
    void forget();

    void request_auth_code() { authcode_handler_.send(session_id_); }

    bool logged_in() const { return logged_in_; }
    const std::optional<login_request>& credentials() const { return credentials_; } // of the last log-in
    std::uint64_t user_id() const { return user_id_; }
    const std::string& session_id() const { return session_id_; } // raw bytes; empty before the first log-in
    const std::string& file_server_url() const { return file_server_url_; }

private:
    bool logging_in() const { return getstring_handler_.is_busy() || login_handler_.is_busy(); }

    void on_getstring_ok(const getstring_answer& response) override;
    void on_getstring_failed(sync_result code, const getstring_answer* response) override;
    void on_login_ok(const login_answer& response) override;
    void on_login_failed(sync_result code, const login_answer* response) override;
    void on_authcode_ok(const authcode_answer& response) override;
    void on_authcode_result(auth_result code, const authcode_answer* response) override;

    engine_events& events_;
    status_reporter& status_;
    listener& owner_;

    std::optional<login_request> credentials_;
    std::uint64_t user_id_ = 0;
    std::string session_id_;
    std::string file_server_url_;
    bool logged_in_ = false;

    login_round round_;            // of the log-in under way
    std::uint32_t step_start_ = 0; // the tick at which its current command was sent

    cmd_halvesta_getstring_handler getstring_handler_;
    cmd_halvesta_login_handler login_handler_;
    cmd_halvesta_authcode_handler authcode_handler_;
};

} // namespace halvesta

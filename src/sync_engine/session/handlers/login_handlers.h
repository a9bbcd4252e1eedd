// The two steps of a log-in, and the auth code of a session. command_handler.h says how handlers call back.
// Each ignores `send` while it is busy.
#pragma once

#include "interfaces/sync/halvesta_events.h"
#include "sync_engine/session/commands/session_commands.h"
#include "sync_engine/session/handlers/command_handler.h"
#include "sync_engine/session/handlers/connect_tester.h"

namespace halvesta {

// A failure is unreachable, timed_out, or server_error, which alone comes with the response. The first step
// also fails with refused, if the password is wrong.
class login_listener {
public:
    virtual void on_getstring_ok(const getstring_answer& response) = 0;
    virtual void on_getstring_failed(sync_result code, const getstring_answer* response) = 0;
    virtual void on_login_ok(const login_answer& response) = 0;
    virtual void on_login_failed(sync_result code, const login_answer* response) = 0;

protected:
    ~login_listener() = default;
};

class authcode_listener {
public:
    virtual void on_authcode_ok(const authcode_answer& response) = 0;
    // Receives failures only; server_error alone comes with the response.
    virtual void on_authcode_result(auth_result code, const authcode_answer* response) = 0;

protected:
    ~authcode_listener() = default;
};

// Meanwhile it probes the web server, so that the statistics can tell a dead server from a dead network.
class cmd_halvesta_getstring_handler final : public response_handler<cmd_halvesta_getstring_resp> {
public:
    cmd_halvesta_getstring_handler(const proxy_settings& proxy, login_listener& listener);

    // `password_digest` is the 16 bytes of its MD5.
    void send(const std::string& user_name, const std::string& password_digest);
    void reset() override;

private:
    void on_ok(const cmd_halvesta_getstring_resp& response) override;
    void on_failed(command_failure failure, const cmd_halvesta_getstring_resp* response) override;
    void on_failure(const request_failure& failure) override;
    void count_failure(const request_failure& failure) override;

    login_listener& listener_;
    cmd_halvesta_getstring request_;
    connect_tester probe_;
};

class cmd_halvesta_login_handler final : public response_handler<cmd_halvesta_login_resp> {
public:
    cmd_halvesta_login_handler(const proxy_settings& proxy, login_listener& listener);

    void send(const std::string& token);

private:
    void on_ok(const cmd_halvesta_login_resp& response) override { listener_.on_login_ok(response); }
    void on_failed(command_failure failure, const cmd_halvesta_login_resp* response) override;

    login_listener& listener_;
    cmd_halvesta_login request_;
};

class cmd_halvesta_authcode_handler final : public response_handler<cmd_halvesta_authcode_resp> {
public:
    cmd_halvesta_authcode_handler(const proxy_settings& proxy, authcode_listener& listener);

    void send(const std::string& session_id);

private:
    void on_ok(const cmd_halvesta_authcode_resp& response) override { listener_.on_authcode_ok(response); }
    void on_failed(command_failure failure, const cmd_halvesta_authcode_resp* response) override;

    authcode_listener& listener_;
    cmd_halvesta_authcode request_;
};

} // namespace halvesta

// The web requests that create an account. Each has a connection of its own, and logs why it has failed. Its
// callback may start the next request or destroy the handler, and may come before `start` returns.
#pragma once

#include "interfaces/sync/halvesta_events.h"
#include "plugin_support/base/failure_log.h"
#include "sync_engine/session/web/http_data_handler.h"

namespace halvesta {

class register_listener {
public:
    virtual void on_register_ok(const std::string& user_name) = 0;
    // Receives every other outcome.
    virtual void on_register_result(register_result code) = 0;

protected:
    ~register_listener() = default;
};

enum class activation_failure { failed = 1, timed_out = 2 };

class activation_listener {
public:
    virtual void on_activation_done() = 0; // after any complete reply
    virtual void on_activation_failed(activation_failure reason) = 0;

protected:
    ~activation_listener() = default;
};

// Asks the register server for a new account.
class register_handler final : public http_data_handler {
public:
    register_handler(server_address server, const http_context& context, register_listener& listener)
        : http_data_handler(std::move(server), context), listener_(listener) {}

    // `password_text` is the password's digest in hexadecimal. Does nothing while busy.
    void start(const std::string& user_name, const std::string& password_text);

private:
    void on_reply(std::string body) override;
    void on_failure(const request_failure& failure) override;

    register_listener& listener_;
    std::string user_name_;
    plugin_support::failure_log log_{"the registration"};
};

// Asks the web server to activate an account that was just registered.
class activation_handler final : public http_data_handler {
public:
    activation_handler(server_address server, const http_context& context, activation_listener& listener)
        : http_data_handler(std::move(server), context), listener_(listener) {}

    // Does nothing while busy.
    void start(const std::string& user_name);

private:
    void on_reply(std::string body) override;
    void on_failure(const request_failure& failure) override;

    activation_listener& listener_;
    plugin_support::failure_log log_{"the activation"};
};

} // namespace halvesta

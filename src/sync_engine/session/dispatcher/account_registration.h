#pragma once

#include "sync_engine/session/dispatcher/login_request.h"
#include "sync_engine/session/engine/engine_events.h"
#include "sync_engine/session/web/account_requests.h"

namespace halvesta {

// Creates accounts: registers one, reports the result, and then has it activated, which is not reported. A
// request is ignored while one of its kind is under way. Frame thread only.
class account_registration final : private register_listener, private activation_listener {
public:
    account_registration(const http_context& context, engine_events& events);

    void start_register(const login_request& request);

private:
    void on_register_ok(const std::string& user_name) override;
    void on_register_result(register_result code) override { events_.FireRegisterResult(code); }
    void on_activation_done() override {}
    void on_activation_failed(activation_failure) override {} // its handler has logged it

    engine_events& events_;
    register_handler register_handler_;
    activation_handler activation_handler_;
};

} // namespace halvesta

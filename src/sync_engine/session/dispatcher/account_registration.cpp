#include "sync_engine/session/dispatcher/account_registration.h"

#include "sync_engine/base/numbers.h"

namespace halvesta {

account_registration::account_registration(const http_context& context, engine_events& events)
    : events_(events), register_handler_(register_server_address(), context, *this),
      activation_handler_(web_server_address(), context, *this) {}

void account_registration::start_register(const login_request& request) {
    register_handler_.start(request.user_name, hex_encode(request.digest));
}

void account_registration::on_register_ok(const std::string& user_name) {
    events_.FireRegisterResult(register_result::accepted);
    activation_handler_.start(user_name);
}

} // namespace halvesta

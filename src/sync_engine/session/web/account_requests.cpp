#include "sync_engine/session/web/account_requests.h"

#include "plugin_support/crypto/digest.h"
#include "plugin_support/machine/product_key.h"
#include "plugin_support/url/url_codec.h"
#include "sync_engine/base/client_record.h"
#include "sync_engine/base/numbers.h"

#include <array>
#include <nlohmann/json.hpp>

namespace halvesta {
namespace {

constexpr std::uint32_t timer_answer = 0;
constexpr std::uint32_t register_timeout = 10'000;
constexpr std::uint32_t activation_timeout = 30'000;

constexpr std::int32_t errno_name_taken = 10201;

// Returns the threefold MD5 of the text, in hexadecimal.
std::string signature_of(std::string text) {
    plugin_support::md5_context md5;
    std::array<std::uint8_t, 16> digest;
    for (int round = 0; round < 3; ++round) {
        md5.update(text.data(), text.size());
        md5.final(digest);
        text.assign(digest.begin(), digest.end());
    }
    return hex_encode(text);
}

std::string register_document(const std::string& user_name, const std::string& password_text) {
    using json = nlohmann::ordered_json;
    const std::string channel = plugin_support::read_channel();
    const json account{{"user", user_name},
                       {"pwd", password_text},
                       {"v", channel},
                       {"p", this_client.peer_id},
                       {"s", signature_of(channel + this_client.peer_id)}};
    return json{{"ACTION", "register"}, {"PARA", account}}.dump(-1, ' ', false,
                                                                json::error_handler_t::replace);
}

// Returns the number in the answer's text member "ERRNO", if there is one.
std::optional<std::int32_t> read_errno(std::string_view body) {
    const auto answer = nlohmann::json::parse(body, nullptr, /*allow_exceptions=*/false);
    const auto member = answer.find("ERRNO");
    std::int32_t number = 0;
    if (member == answer.end() || !member->is_string() || !string_to_int(member->get<std::string>(), number))
        return std::nullopt;
    return number;
}

// Escapes the text so that a server decodes exactly it. url_escape would leave "&", "+" and "%41" alone.
std::string query_value(std::string_view text) {
    std::string escaped;
    for (const char& each : text) escaped += plugin_support::url_encode_reserved({&each, 1});
    return escaped;
}

} // namespace

void register_handler::start(const std::string& user_name, const std::string& password_text) {
    if (is_busy()) return;
    user_name_ = user_name;
    restart_timer(timer_answer, register_timeout, false);
    start_post("/client", register_document(user_name, password_text));
}

void register_handler::on_reply(std::string body) {
    close_connection();
    const std::optional<std::int32_t> number = read_errno(body);
    if (number == 0) {
        log_.note_success();
        const std::string user_name = std::move(user_name_); // outlives the handler
        return listener_.on_register_ok(user_name);
    }
    log_.note_failure(number ? "the server's result is " + std::to_string(*number)
                             : "the answer is malformed");
    listener_.on_register_result(number == errno_name_taken ? register_result::name_taken
                                                            : register_result::refused);
}

void register_handler::on_failure(const request_failure& failure) {
    log_.note_failure(failure.to_string());
    listener_.on_register_result(register_result::failed);
}

void activation_handler::start(const std::string& user_name) {
    if (is_busy()) return;
    restart_timer(timer_answer, activation_timeout, false);
    start_get("/interface/client/ephone.php?ephone=" + query_value(user_name));
}

void activation_handler::on_reply(std::string) {
    close_connection();
    log_.note_success();
    listener_.on_activation_done();
}

void activation_handler::on_failure(const request_failure& failure) {
    log_.note_failure(failure.to_string());
    const bool timed_out = failure.code == plugin_support::request_error::timed_out;
    listener_.on_activation_failed(timed_out ? activation_failure::timed_out : activation_failure::failed);
}

} // namespace halvesta

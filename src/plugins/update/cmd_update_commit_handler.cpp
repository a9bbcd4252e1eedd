#include "plugins/update/cmd_update_commit_handler.h"

#include "platform/debug_text.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/machine/machine_info.h"
#include "plugin_support/text/decimal.h"
#include "plugin_support/transport/no_server.h"
#include "plugin_support/wire/packet.h"

namespace quorel {
namespace {

using plugin_support::module_setting;

constexpr plugin_support::command_protocol update_protocol{
    .header_length = plugin_support::packet::head_length,
    .max_bare_length = 1024 * 1024,
    .max_wrapped_length = 16 * 1024 * 1024,
    .needs_status_200 = false,
    .uses_proxy_connection = false,
};

constexpr std::uint32_t answer_timer = 0, answer_timeout = 10'000;
constexpr int max_timeouts = 3;

plugin_support::server_route update_server() {
    constexpr const char* section = "halvesta_update";
    return {{module_setting.get_string(section, "halvesta_update_server", plugin_support::no_update_server),
             static_cast<std::uint16_t>(module_setting.get_int(section, "port", 80))}};
}

update_info info_of(const cmd_update_commit_resp& answer) {
    const auto value = [&](const char* key) {
        const auto found = answer.values.find(key);
        return found == answer.values.end() ? std::string() : found->second;
    };
    return {value("xmlurl"), plugin_support::string_to_long(value("upgradeType")),
            answer.result == cmd_update_commit_resp::has_update};
}

} // namespace

cmd_update_commit_handler::cmd_update_commit_handler(const std::string& peer_id,
                                                     const update_context& context)
    : cmd_tcp_handler(update_protocol), context_(context), server_(update_server()) {
    request_.peer_id = peer_id;
}

void cmd_update_commit_handler::start(update_mode mode) {
    if (is_busy()) return;
    mode_ = mode;
    plugin_support::user_info user;
    plugin_support::get_user_and_computer_name(user);
    request_.computer_name = user.host_name;
    request_.client_version = version_number(context_.settings().get_application_version());
    restart_timer(answer_timer, answer_timeout, false);
    send_command(request_);
}

void cmd_update_commit_handler::on_response(const plugin_support::cmd& response) {
    const auto& answer = static_cast<const cmd_update_commit_resp&>(response);
    close_connection();
    if (answer.result > cmd_update_commit_resp::no_update) return; // the server cannot say
    context_.settings().count_query();                             // before the updater uses the file too
    finish(on_update_info(mode_, info_of(answer)));
}

void cmd_update_commit_handler::on_failure(const plugin_support::request_failure& failure) {
    const bool has_timed_out = failure.code == plugin_support::request_error::timed_out;
    if (has_timed_out && ++timeouts_ < max_timeouts) return start(context_.last_mode);
    if (!plugin_support::is_no_server(server_.server.host))
        platform::write_debug_text("the update server does not answer: " + failure.to_string());
    finish(on_no_answer(mode_, has_timed_out ? "timeout" : "connect"));
}

void cmd_update_commit_handler::finish(const std::optional<updater_options>& next) const {
    if (next) start_updater(*next, context_);
}

} // namespace quorel

#include "download/tracker_agent/config/config_tcp_handler.h"

#include "download/tracker_agent/config/peer_conf.h"
#include "interfaces/servers/peer_info_service.h"
#include "interfaces/servers/zu_statistics.h"
#include "platform/error.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/zu_data.h"
#include "plugin_support/transport/no_server.h"

namespace corvale {
namespace {

using plugin_support::module_setting;
using plugin_support::request_error;

constexpr std::uint32_t first_delay = 500; // all in ms
constexpr std::uint32_t exchange_limit = 20'000;
constexpr std::uint32_t next_request_delay = 300'000;
constexpr int max_retries = 3;

server_address configuration_server() {
    return {module_setting.get_string("server", "config_server", plugin_support::no_config_server),
            static_cast<std::uint16_t>(module_setting.get_int("server", "config_port", 80))};
}

} // namespace

config_tcp_handler::config_tcp_handler() : cmd_tcp_handler(configuration_server()) {
    restart_timer(timer_request, first_delay, false);
}

void config_tcp_handler::on_timeout(std::uint32_t timer_id) {
    switch (timer_id) {
    case timer_limit: cmd_tcp_handler::on_timeout(timer_id); break;
    case timer_request: begin(); break;
    case timer_retry: send(); break;
    }
}

void config_tcp_handler::begin() {
    awaits_peer_info_ = !plugin_support::query_registered_service<peer_info_service>();
    if (awaits_peer_info_) return;
    request_.emplace(module_peer_conf.get_string("config", "id", "0"), peer_description::current());
    retries_left_ = max_retries;
    send();
}

void config_tcp_handler::on_peer_info() {
    if (awaits_peer_info_) begin();
}

void config_tcp_handler::send() {
    debug_assert(!is_busy());
    restart_timer(timer_limit, exchange_limit, false);
    send_command(*request_);
}

void config_tcp_handler::on_response(const plugin_support::cmd& response) {
    const auto& configuration = static_cast<const cmd_getconfig_resp&>(response);
    close_connection();
    if (configuration.result != 0) return give_up(error_type::refused, configuration.result);
    log_.note_success();
    request_.reset();
    store(configuration);
}

void config_tcp_handler::store(const cmd_getconfig_resp& configuration) {
    for (const auto& [section, key, text] : configuration.values)
        module_peer_conf.set_string(section, key, text);
    if (!configuration.values.empty()) module_peer_conf.save();
    module_peer_conf.set_int64("config", "updated", 1);
}

void config_tcp_handler::on_failure(const request_failure& failure) {
    if (retries_left_-- > 0) {
        const std::int32_t delay = module_setting.get_int("backend_agent", "cmd_retry_interval", 300);
        restart_timer(timer_retry, plugin_support::timer_period(delay), false);
        return;
    }
    log_.note_failure(failure.to_string());
    switch (failure.code) {
    case request_error::timed_out: return give_up(error_type::no_answer, platform::operation_aborted);
    case request_error::connect_failed:
    case request_error::receive_failed: return give_up(error_type::no_answer, failure.detail);
    case request_error::send_failed: return give_up(error_type::not_sent, failure.detail);
    default: return give_up(error_type::not_sent, 0);
    }
}

void config_tcp_handler::give_up(error_type type, std::int32_t code) {
    request_.reset();
    restart_timer(timer_request, next_request_delay, false);
    ++failures_;
    report_failure(type, code);
}

void config_tcp_handler::report_failure(error_type type, std::int32_t code) const {
    const auto statistics = plugin_support::query_service<IZuStatistics>();
    if (!statistics) return;
    const peer_description peer = peer_description::current();
    plugin_support::zu_data record;
    record.set_name("config_cluster");
    record.set_string("product_release", module_setting.get_vorhelm_version());
    record.set_string("pallix_release", module_setting.get_string("env", "pallix_version", ""));
    record.set_value("error_type", static_cast<std::int64_t>(type));
    record.set_value("error_code", code);
    record.set_value("m_failed_times", failures_);
    record.set_value("p2p_capability", peer.p2p_capability);
    record.set_value("peer_ability", peer.ability);
    record.set_value("product_flag", peer.product_flag);
    record.set_value("network_type", static_cast<std::int32_t>(peer.network_type));
    record.set_value("internal_ip", peer.internal_ip);
    record.set_value("os_type", peer.os_type);
    record.set_string("os_detail", peer.os_detail);
    constexpr std::string_view module_name = "tvproxy";
    statistics->ReportData(module_name.size(), module_name.data(), record.get());
}

} // namespace corvale

#include "download/dispatcher/dispatch_config.h"

#include "plugin_support/framework_client/timeout_handler.h"
#include "plugin_support/host_access/setting.h"

#include <algorithm>
#include <optional>

namespace wendle {
namespace {

constexpr std::string_view section = "dispatch_config";

std::int32_t number(std::string_view key, std::int32_t fallback) {
    return plugin_support::module_setting.get_int(section, key, fallback);
}

std::int32_t seconds_as_ms(std::string_view key, std::int32_t fallback) {
    return std::clamp(number(key, fallback), INT32_MIN / 1000, INT32_MAX / 1000) * 1000;
}

// The period and the limits on pipes have bounds, beyond which a task would neither run nor end.
dispatch_config read_settings() {
    constexpr std::int32_t max_period_seconds = plugin_support::MAX_TIMER_MILLISECOND / 1000;
    return {
        .dispatch_period = std::clamp(number("dispatch_period", 2), 1, max_period_seconds) * 1000,
        .small_file_size = number("small_file_size", 10 << 20),
        .default_task_link_rank = number("default_task_link_rank", 255),

        .origninal_default_thread_count = number("origninal_default_thread_count", 5),
        .max_pipe_on_same_host = std::max(number("max_pipe_on_same_host", 10), 1),
        .max_pipe_count = std::max(number("max_pipe_count", 5000), 1),
        .max_res_count = number("max_res_count", 3000),

        .original_default_retry_count = number("original_default_retry_count", 35),
        .original_default_retry_wait_seconds = number("original_default_retry_wait_seconds", 5),
        .max_retry_times = number("max_retry_times", 15),
        .retry_delay_base_factor = number("retry_delay_base_factor", 5000),
        .max_retry_internal = seconds_as_ms("max_retry_internal", 60),
        .same_nat_peer_retry_time = number("same_nat_peer_retry_time", 5000),
        .min_exp_retry_internal = seconds_as_ms("min_exp_retry_internal", 5),
        .max_exp_retry_internal = seconds_as_ms("max_exp_retry_internal", 255),
        .max_recv_data_internal_ftp = seconds_as_ms("max_recv_data_internal_ftp", 10),
        .max_recv_data_internal_http = seconds_as_ms("max_recv_data_internal_http", 5),

        .speed_calc_sample_count = number("speed_calc_sample_count", 5),
        .peer_speed_calc_sample_count = number("peer_speed_calc_sample_count", 10),
        .down_speed_calc_sample_count = number("down_speed_calc_sample_count", 5),
        .avg_down_speed_calc_sample_count = number("_avg_down_speed_calc_sample_count", 30),
        .max_speed_tracer_time_cycle = seconds_as_ms("max_speed_tracer_time_cycle", 15),
        .calc_task_speed_cycle = number("calc_task_speed_cycle", 1500),

        .server_default_score = number("server_default_score", 1800),
        .cdn_default_score = number("cdn_default_score", 1050),
        .peer_default_score = number("peer_default_score", 580),
        .same_nat_peer_default_score = number("same_nat_peer_default_score", 3000),
        .bt_peer_default_score = number("bt_peer_default_score", 512),
        .emule_peer_default_score = number("emule_peer_default_score", 512),
        .calc_speed_pipe_score_fator = number("calc_speed_pipe_score_fator", 256),
        .server_usable_score_define = number("server_usable_score_define", 6),
        .default_res_level = number("default_res_level", 1),
        .default_res_use_priority = number("default_res_use_priority", 70),
        .use_new_global_dispatcher_strategy =
            plugin_support::module_setting.get_bool(section, "use_new_global_dispatcher_strategy", false),
    };
}

std::optional<dispatch_config> loaded;

} // namespace

const dispatch_config& dispatch_config::instance() {
    if (!loaded) loaded = read_settings();
    return *loaded;
}

void dispatch_config::destroy_instance() {
    loaded.reset();
}

} // namespace wendle

#pragma once

#include <cstdint>

namespace wendle {

// The tuning values of all tasks, from the settings section "dispatch_config". The fields are named after
// their keys, and hold milliseconds unless they say otherwise. docs/settings.md describes them.
struct dispatch_config {
    // Returns the library's one instance. The first call reads the settings; later changes are not seen.
    static const dispatch_config& instance();
    static void destroy_instance();

    std::int32_t dispatch_period;
    std::int64_t small_file_size; // bytes
    std::int32_t default_task_link_rank;

    // Numbers of pipes and resources.
    std::int32_t origninal_default_thread_count;
    std::int32_t max_pipe_on_same_host;
    std::int32_t max_pipe_count;
    std::int32_t max_res_count;

    // Retries.
    std::int32_t original_default_retry_count;
    std::int32_t original_default_retry_wait_seconds;
    std::int32_t max_retry_times;
    std::int32_t retry_delay_base_factor;
    std::int32_t max_retry_internal;
    std::int32_t same_nat_peer_retry_time;
    std::int32_t min_exp_retry_internal;
    std::int32_t max_exp_retry_internal;
    std::int32_t max_recv_data_internal_ftp;
    std::int32_t max_recv_data_internal_http;

    // Speed meters. A sample count is a window in seconds.
    std::int32_t speed_calc_sample_count;
    std::int32_t peer_speed_calc_sample_count;
    std::int32_t down_speed_calc_sample_count;
    std::int32_t avg_down_speed_calc_sample_count;
    std::int32_t max_speed_tracer_time_cycle;
    std::int32_t calc_task_speed_cycle;

    // Scores.
    std::int32_t server_default_score;
    std::int32_t cdn_default_score;
    std::int32_t peer_default_score;
    std::int32_t same_nat_peer_default_score;
    std::int32_t bt_peer_default_score;
    std::int32_t emule_peer_default_score;
    std::int32_t calc_speed_pipe_score_fator;
    std::int32_t server_usable_score_define;
    std::int32_t default_res_level;
    std::int32_t default_res_use_priority;
    bool use_new_global_dispatcher_strategy;
};

} // namespace wendle

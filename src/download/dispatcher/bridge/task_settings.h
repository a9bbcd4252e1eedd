#pragma once

#include "download/dispatcher/dispatch_config.h"
#include "download/dispatcher/dispatch_set_info_getter.h"
#include "plugin_support/host_access/setting.h"

#include <atomic>

namespace wendle {

// The values that a task's bridge is given, each starting from its default.
struct task_settings final : dispatch_set_info_getter {
    std::uint32_t get_dispatch_param() const override { return dispatch_param; }
    origin_retry get_origin_retry() const override { return retry; }
    std::int32_t get_origin_thread_count() const override { return origin_thread_count; }
    std::uint8_t get_link_rank() const override { return link_rank; }
    bool get_option_flag() const override { return option_flag; }
    std::int32_t get_option_value() const override { return option_value; }
    std::int32_t get_speed_limit() const override { return speed_limit; }

    std::uint32_t dispatch_param = 1;
    origin_retry retry{dispatch_config::instance().original_default_retry_count,
                       dispatch_config::instance().original_default_retry_wait_seconds};
    std::int32_t origin_thread_count = dispatch_config::instance().origninal_default_thread_count;
    std::uint8_t link_rank = static_cast<std::uint8_t>(dispatch_config::instance().default_task_link_rank);
    bool option_flag = false;
    std::int32_t option_value = 0;
    std::atomic<std::int32_t> speed_limit =
        plugin_support::module_setting.get_int("env", "user_download_speed_limit", -1);
};

} // namespace wendle

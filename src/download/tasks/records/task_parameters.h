#pragma once

#include "download/tasks/records/guarded.h"
#include "download/tasks/records/resource_setting.h"
#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/speed_limit.h"
#include "plugin_support/url/url_record.h"

#include <array>
#include <cstdint>
#include <limits>
#include <string>

namespace ferrant {

// Which sources a task uses.
enum class resource_mode : std::int32_t {
    all_sources = 0,
    origin_only = 1,
    single_mirror = 10, // the one server that error correction settled on, through a sub-task
};

// Any dispatch mode but this one means high speed.
inline constexpr std::int32_t dispatch_mode_play = 1;

// What the caller asked of a task. The task's components share it by reference. The guarded fields and
// `resources` may be used from any thread; the others belong to the frame thread once the task has started.
class task_parameters {
    plugin_support::mutex lock_;

public:
    static constexpr std::int32_t finished_by_engine = 2;

    // Takes the defaults from the settings.
    task_parameters(const plugin_support::url_record& origin_url,
                    const plugin_support::url_record& referrer_url);

    bool keeps_caller_name() const { return naming_policy < 0; }
    bool has_single_source() const { return mode != resource_mode::all_sources; }

    guarded<plugin_support::url_record> url;
    guarded<plugin_support::url_record> referrer;
    guarded<std::string> url_text; // of the URL that the task was made with
    guarded<std::string> task_text{lock_};
    std::string user_agent; // for the origin

    bool is_prev_download = false;
    bool is_continued_task = false; // from its progress file
    bool is_restored = false;       // that progress file has been opened
    std::int32_t finished_flag = 0; // not 0: the sources need no more reports

    // Naming.
    bool is_name_given = false;   // by the caller
    bool uses_temp_suffix = true; // the data file ends in ".vq" until it is finished
    bool name_from_sources = true;
    std::int32_t naming_policy = std::numeric_limits<std::int32_t>::min();

    // Sources and dispatching.
    resource_mode mode = resource_mode::all_sources;
    std::int32_t mode_value = 5; // the origin's connection limit
    std::int32_t dispatch_mode;
    std::int32_t requested_dispatch_mode;
    std::uint32_t connection_budget = 0;
    std::array<bool, 3> is_module_enabled; // by ITask::module_kind
    std::uint32_t small_size_limit;        // in bytes; a smaller web page is probably not the file
    resource_setting resources{lock_};
    com_ptr<ISpeedLimit> upload_limit; // for the optional modules; null for none

    // The hub and the reports.
    bool uses_main_hub = true;
    std::int32_t peer_value = 0;
    std::int32_t query_value = 0;
    guarded<std::int32_t> report_value{lock_};
    guarded<std::string> report_text{lock_};
};

} // namespace ferrant

#pragma once

#include "download/tasks/content_ids/content_id.h"
#include "download/tasks/records/connect_info.h"
#include "download/tasks/records/error_info.h"
#include "download/tasks/records/file_information.h"
#include "download/tasks/records/guarded.h"
#include "download/tasks/records/resource_info_ex.h"
#include "platform/threads/wait.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <string>

namespace ferrant {

// How far a task has come. Clients see these numbers.
enum class result_state : std::int32_t {
    started = 0,
    creating_files = 1,
    data_flowing = 2,
    stopped = 10, // also before the first start
    completed = 11,
    failed = 12,
};

// What a task has found out about its download. The task's components share it by reference. The state, the
// guarded fields, the file information and `resources` may be used from any thread; the others belong to the
// frame thread.
class task_information {
    plugin_support::mutex lock_;
    file_information file_{lock_};

public:
    file_information* file_info_ptr() { return &file_; }
    const file_information* file_info_ptr() const { return &file_; }
    // Raises the connection count, at most to the budget that the client has set.
    void add_connections(std::uint32_t count, std::uint32_t budget) {
        const std::uint64_t sum = std::uint64_t{connection_count} + count;
        connection_count = static_cast<std::uint32_t>(std::min<std::uint64_t>(sum, budget));
    }

    std::atomic<result_state> state = result_state::stopped;
    const platform::unique_handle stop_event = platform::create_event(platform::reset::manual);
    error_info error;
    task_event_channel channel;

    bool is_tcid_ok = false; // `cid` is valid
    bool is_gcid_ok = false;
    content_id cid{};
    content_id gcid{};

    // A pipe was accepted, or the progress file names bytes from the origin. A known size is then final.
    bool is_data_started = false;
    bool is_play_requested = false;
    std::uint32_t connection_count = 0;
    resource_info_ex resources{lock_};

    // The origin.
    guarded<std::string> url_text{lock_}; // follows redirects
    bool origin_supports_ranges = true;
    std::uint64_t origin_bytes = 0;

    // The hub's last answer.
    guarded<std::uint8_t> hub_flag{lock_};
    std::string hub_file_extension;
    std::int32_t cdn_threshold = 0;
};

} // namespace ferrant

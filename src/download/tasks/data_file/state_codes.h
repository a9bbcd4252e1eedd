#pragma once

#include "download/tasks/records/connect_info.h"

namespace ferrant {

// The numbers of the lines about a download's files that its client shows.
enum class file_state : std::int32_t {
    small_size_waits_for_hub = 40,
    creating_files = 41,
    files_created = 44,
    size_has_changed = 48,
    no_size_waits_for_hub = 58,
};

inline void report_state(const task_event_channel& channel, file_state state) {
    channel.add_message(line_level::info, static_cast<std::int32_t>(state), {});
}

} // namespace ferrant

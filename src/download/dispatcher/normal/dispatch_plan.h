// The decisions of one dispatch pass, apart from the task and the pipes that it decides for.
#pragma once

#include "download/dispatcher/normal/pipe_snapshot.h"

namespace wendle {

// The dispatcher's tuning values, with their defaults.
struct pass_rules {
    // Without it no byte is fetched twice on purpose: no overlaps, and no reading through downloaded bytes.
    bool dispatch_enabled = true;
    std::uint32_t min_divide_len = 8192;          // no segment is cut into parts below this; at least 1
    std::uint32_t additional_connect_time = 1000; // ms that a new connection costs beyond its connect time
    std::uint32_t max_dispatch_server_pipe_count = 12; // idle pipes that one pass serves
};

// The state of a task at the start of a pass. Any of the ranges may pass the end of the file.
struct pass_inputs {
    std::uint64_t file_size = 0; // 0 while it is unknown
    plugin_support::range_queue undownloaded;
    plugin_support::range_list error_list;       // the blocks under correction
    plugin_support::range_queue priority;        // to be fetched first
    plugin_support::range_queue reassign_ranges; // a pipe that is fetching any of these counts as idle
    std::vector<pipe_snapshot> pipes;
};

// New ranges for one pipe. None stop it.
struct assignment {
    std::size_t pipe; // its index in pass_inputs::pipes
    plugin_support::range_queue ranges;
};

// Returns what to hand to the pipes, in their order. A pipe that is not named goes on as it is.
std::vector<assignment> plan_pass(pass_inputs task, const pass_rules& rules);

} // namespace wendle

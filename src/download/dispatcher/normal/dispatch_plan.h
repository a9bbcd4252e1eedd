// The decisions of one dispatch pass, apart from the task and the pipes that it decides for.
#pragma once

#include "download/dispatcher/block_deliveries.h"
#include "download/dispatcher/normal/pipe_snapshot.h"

#include <functional>

namespace wendle {

// The dispatcher's tuning values, with their defaults.
struct pass_rules {
    // Without it no byte is fetched twice on purpose: no overlaps, and no reading through downloaded bytes.
    bool dispatch_enabled = true;
    // No segment is cut into parts below these, between the pipes of one source and of several; at least 1.
    std::uint32_t min_divide_len = 8192;
    std::uint32_t min_divide_len_between_sources = 32768;
    std::uint32_t additional_connect_time = 1000; // ms that a new connection costs beyond its connect time
    // The idle pipes that one pass serves.
    std::uint32_t max_dispatch_server_pipe_count = 12;
    std::uint32_t max_dispatch_p2p_pipe_count = 30;
    std::uint32_t multiplicator_for_expect_len = 2; // an idle peer gets so many times its expected length
    // A peer's expected length: the bytes of so many seconds, but at most so many of the pipe's units.
    std::uint32_t min_expect_len_factor = 4;
    std::uint32_t min_expect_len_max_factor = 4;
};

// The state of a task at the start of a pass. Any of the ranges may pass the end of the file.
struct pass_inputs {
    std::uint64_t file_size = 0; // 0 while it is unknown
    plugin_support::range_queue undownloaded;
    plugin_support::range_list error_list;       // the blocks under correction
    plugin_support::range_queue priority;        // to be fetched first
    plugin_support::range_queue reassign_ranges; // a pipe that is fetching any of these counts as idle
    std::vector<pipe_snapshot> pipes;
    plugin_support::range_queue rare; // what few sources have
    std::uint32_t block_size = 1;     // what pieces are aligned to; 1 for nothing

    // What the task engine says of a block under correction. Only the blocks that an idle pipe might fetch
    // are asked about.
    std::function<bool(const plugin_support::range& block, std::size_t pipe)> may_correct =
        [](const plugin_support::range&, std::size_t) { return true; };
    std::function<std::vector<delivery>(const plugin_support::range& block)> deliveries =
        [](const plugin_support::range&) { return std::vector<delivery>(); };
};

// Returns true while the task does not know where the file ends, so that it cannot be divided.
bool is_open_ended(const pass_inputs& task);

// New ranges for one pipe. None stop it.
struct assignment {
    std::size_t pipe; // its index in pass_inputs::pipes
    plugin_support::range_queue ranges;
};

// Returns what to hand to the pipes, in their order. A pipe that is not named goes on as it is.
std::vector<assignment> plan_pass(pass_inputs task, const pass_rules& rules);

} // namespace wendle

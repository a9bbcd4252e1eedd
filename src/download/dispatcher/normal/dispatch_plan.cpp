#include "download/dispatcher/normal/dispatch_plan.h"

#include "download/dispatcher/normal/file_pass.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_queue;

namespace {

// A pipe asks for all of it, and learns the size that way.
std::vector<assignment> plan_open_ended(const pass_inputs& task, const pass_rules& rules) {
    const bool one_pipe_only = !rules.dispatch_enabled;
    if (one_pipe_only && std::ranges::any_of(task.pipes, &pipe_snapshot::at_work)) return {};
    std::vector<assignment> plan;
    for (std::size_t i = 0; i < task.pipes.size(); ++i) {
        if (!task.pipes[i].awaits_ranges()) continue;
        plan.push_back({i, task.undownloaded});
        if (one_pipe_only) break;
    }
    return plan;
}

// Cuts the task's own ranges to its size, which a server may have changed. The pipes' current ranges stay, so
// that a pipe which is fetching beyond the end gets a new assignment.
void cut_to_file(pass_inputs& task) {
    const range file(0, task.file_size);
    task.undownloaded.intersect_range(file);
    for (range& block : task.error_list) block = range::intersection(block, file);
    std::erase_if(task.error_list, [](const range& block) { return block.length() == 0; });
}

} // namespace

bool is_open_ended(const pass_inputs& task) {
    const plugin_support::range_list& missing = task.undownloaded.ranges();
    return !missing.empty() && (task.file_size == 0 || missing.front().end() == range::open);
}

std::vector<assignment> plan_pass(pass_inputs task, const pass_rules& rules) {
    if (is_open_ended(task)) return plan_open_ended(task, rules);
    cut_to_file(task);
    if (task.pipes.empty() || (task.undownloaded.ranges().empty() && task.error_list.empty())) return {};

    file_pass pass(task, rules);
    const pipe_snapshot& first = task.pipes.front();
    const bool single_source = std::ranges::all_of(
        task.pipes, [&](const pipe_snapshot& pipe) { return !pipe.is_peer && pipe.source == first.source; });
    single_source ? pass.serve_one_source() : pass.serve_several_sources();
    if (rules.dispatch_enabled) pass.overlap();
    return pass.assignments();
}

} // namespace wendle

#include "download/dispatcher/normal/dispatch_plan.h"

#include "download/dispatcher/normal/server_steps.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_queue;

namespace {

bool has_ranges(const pipe_snapshot& pipe) {
    return !pipe.current_ranges.ranges().empty();
}

// Returns true if the pipe has a connection and nothing to fetch.
bool awaits_ranges(const pipe_snapshot& pipe) {
    return !has_ranges(pipe) && !pipe.own_ranges.ranges().empty();
}

bool is_open_ended(const pass_inputs& task) {
    const plugin_support::range_list& missing = task.undownloaded.ranges();
    return !missing.empty() && (task.file_size == 0 || missing.front().end() == range::open);
}

// A file without a known end cannot be divided: a pipe asks for all of it, and learns the size that way.
std::vector<assignment> plan_open_ended(const pass_inputs& task, const pass_rules& rules) {
    const bool one_pipe_only = !rules.dispatch_enabled;
    if (one_pipe_only && std::ranges::any_of(task.pipes, has_ranges)) return {};
    std::vector<assignment> plan;
    for (std::size_t i = 0; i < task.pipes.size(); ++i) {
        if (!awaits_ranges(task.pipes[i])) continue;
        plan.push_back({i, task.undownloaded});
        if (one_pipe_only) break;
    }
    return plan;
}

// A server without ranges can only send its whole file.
std::vector<assignment> plan_without_ranges(const std::vector<pipe_snapshot>& pipes) {
    const auto first = std::ranges::find_if(pipes, awaits_ranges);
    if (first == pipes.end()) return {};
    return {{static_cast<std::size_t>(first - pipes.begin()), first->own_ranges}};
}

// Cuts the task's own ranges to its size, which a server may have changed. The pipes' current ranges stay, so
// that a pipe which is fetching beyond the end gets a new assignment.
void cut_to_file(pass_inputs& task) {
    const range file(0, task.file_size);
    task.undownloaded.intersect_range(file);
    for (range& block : task.error_list) block = range::intersection(block, file);
    std::erase_if(task.error_list, [](const range& block) { return block.length() == 0; });
}

// Lists the pipes that are doing useful work in the map, and returns the others that can take work.
pipe_list place_pipes(segment_map& map, const pass_inputs& task, const range_queue& error_set,
                      const pass_rules& rules) {
    pipe_list idle;
    for (const pipe_snapshot& pipe : task.pipes) {
        if (!pipe.ready || pipe.held) continue;
        range_queue current;
        pipe.current_ranges.intersect_range_to(range(0, task.file_size), current);
        const bool useful = task.undownloaded.intersects(current) || error_set.intersects(current);
        if (useful && !task.reassign_ranges.intersects(current)) {
            for (const range& bytes : current.ranges()) map.add_pipe_to_range(bytes, &pipe);
        } else if (pipe.can_take_work() && idle.size() < rules.max_dispatch_server_pipe_count) {
            idle.push_back(&pipe);
        }
    }
    return idle;
}

std::vector<assignment> assignments_of(const segment_map& map, const std::vector<pipe_snapshot>& pipes) {
    std::map<const pipe_snapshot*, range_queue> mapped = map.ranges_by_pipe();
    std::vector<assignment> plan;
    for (std::size_t i = 0; i < pipes.size(); ++i) {
        const pipe_snapshot& pipe = pipes[i];
        if (!pipe.ready) continue;
        range_queue& ranges = mapped[&pipe];
        // A request names one range. The later ones are free again in the next pass.
        if (ranges.ranges().size() > 1) ranges.ranges().resize(1);
        // A pipe that has asked for work is answered even if there is none.
        if (ranges != pipe.current_ranges || awaits_ranges(pipe)) plan.push_back({i, std::move(ranges)});
    }
    return plan;
}

std::vector<assignment> plan_single_source(const pass_inputs& task, const pass_rules& rules) {
    const range_queue error_set(task.error_list);
    segment_map map(task.file_size, task.undownloaded);
    for (const range& block : task.error_list) map.mark_error(block);
    pipe_list idle = place_pipes(map, task, error_set, rules);
    map.extend_lone_pipes();

    range_queue urgent;
    task.priority.intersect_to(task.undownloaded, urgent);
    urgent.subtract(error_set);
    give_priority_ranges(map, idle, task.pipes, urgent);
    read_through(map, idle, rules.dispatch_enabled, rules.additional_connect_time);
    const std::uint64_t average = task.undownloaded.total_length() / task.pipes.size();
    take_or_divide_segments(map, idle, average, rules.min_divide_len);
    if (rules.dispatch_enabled && !idle.empty()) {
        const auto usable_pipes = std::ranges::count_if(task.pipes, &pipe_snapshot::can_take_work);
        overlap_segments(map, idle, static_cast<std::size_t>(usable_pipes));
    }
    return assignments_of(map, task.pipes);
}

} // namespace

std::vector<assignment> plan_pass(pass_inputs task, const pass_rules& rules) {
    if (is_open_ended(task)) return plan_open_ended(task, rules);
    cut_to_file(task);
    if (task.undownloaded.ranges().empty() && task.error_list.empty()) return {};
    if (std::ranges::none_of(task.pipes, &pipe_snapshot::ready)) return plan_without_ranges(task.pipes);
    return plan_single_source(task, rules);
}

} // namespace wendle

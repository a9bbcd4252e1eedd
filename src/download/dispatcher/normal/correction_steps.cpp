#include "download/dispatcher/normal/correction_steps.h"

#include "download/dispatcher/normal/idle_pipes.h"
#include "plugin_support/base/assertion.h"

#include <tuple>

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

namespace {

constexpr std::uint64_t max_run_time = 4000; // ms that a server is given at once

bool may_correct(const pass_inputs& task, range block, const pipe_snapshot* pipe) {
    return pipe->own_ranges.contains(block) &&
           task.may_correct(block, static_cast<std::size_t>(pipe - task.pipes.data()));
}

pipe_list pipes_at(const segment_map& map, range block) {
    pipe_list found;
    for (const segment& part : map.overlapping(block))
        for (const pipe_snapshot* pipe : part.pipes)
            if (std::ranges::find(found, pipe) == found.end()) found.push_back(pipe);
    return found;
}

bool is_fetched_from(const segment_map& map, range block, const std::string& source) {
    return std::ranges::any_of(pipes_at(map, block),
                               [&](const pipe_snapshot* pipe) { return pipe->source == source; });
}

// Returns what the pipe must fetch, as its source has delivered the rest. A server is asked for one range.
range_queue rest_for(const pipe_snapshot* pipe, range block, const std::vector<delivery>& deliveries) {
    range_queue rest = block;
    for (const delivery& each : deliveries)
        if (each.source == pipe->source) rest.subtract(each.ranges);
    return pipe->is_peer || rest.ranges().empty() ? rest : range_queue(rest.span());
}

void fetch(segment_map& map, const range_queue& ranges, const pipe_snapshot* pipe) {
    for (const range& part : ranges.ranges()) map.add_pipe_to_range(part, pipe);
}

// Returns true if the pipe's present work leads it to the block, but it has not arrived.
bool is_on_its_way(const pipe_snapshot* pipe, range block) {
    return pipe->current_ranges.intersects(block) &&
           pipe->current_ranges.ranges().front().pos() < block.pos();
}

// What would come of a further pipe at a block.
struct prospect {
    std::uint64_t time_left = 0; // ms in which the present pipes would complete it; 0 if no other may join
    pipe_list replaced;          // those of them that would leave it
};

prospect consider_joining(const pipe_snapshot* pipe, range block, const pipe_list& present,
                          std::size_t limit) {
    const auto time_left = [&](const pipe_snapshot* other) { return other->time_left(block, 0); };
    prospect found{.time_left = unknown_time};
    pipe_list rivals;
    for (const pipe_snapshot* other : present) {
        found.time_left = std::min(found.time_left, time_left(other));
        if (is_on_its_way(other, block))
            found.replaced.push_back(other);
        else if (other->source == pipe->source)
            return {};
        else if (other->is_peer == pipe->is_peer)
            rivals.push_back(other);
    }
    // One that has not been tried yet may be faster than all of them.
    if (rivals.size() < limit || !pipe->speed) return found;
    const pipe_snapshot* const slowest = std::ranges::max(rivals, {}, time_left);
    if (pipe->estimated_time(block) >= time_left(slowest)) return {};
    found.replaced.push_back(slowest);
    return found;
}

struct correction {
    const pipe_snapshot* pipe = nullptr; // none if no pipe is allowed or the block is there already
    range_queue work;
};

// Returns the pipe that would complete the block first.
correction choose_pipe(const pipe_list& idle, range block, const pass_inputs& task) {
    correction best;
    std::tuple<std::uint64_t, std::uint64_t> least;
    std::optional<std::vector<delivery>> deliveries;
    for (const pipe_snapshot* pipe : idle) {
        if (!may_correct(task, block, pipe)) continue;
        if (!deliveries) deliveries = task.deliveries(block);
        range_queue rest = rest_for(pipe, block, *deliveries);
        if (rest.ranges().empty()) return {};
        const std::tuple effort(pipe->estimated_time(rest.span()), rest.total_length());
        if (best.pipe && effort >= least) continue;
        best = {pipe, std::move(rest)};
        least = effort;
    }
    return best;
}

} // namespace

void begin_corrections(segment_map& map, pipe_list& idle, const pass_inputs& task) {
    const range_list& blocks = task.error_list;
    for (std::size_t i = 0; i < blocks.size() && !idle.empty(); ++i) {
        if (!pipes_at(map, blocks[i]).empty()) continue;
        auto [pipe, work] = choose_pipe(idle, blocks[i], task);
        if (!pipe) continue;

        // With one block at a time, thousands of them would cost as many passes and round trips.
        const std::uint64_t share = (blocks.size() - i) * blocks[i].length() / task.pipes.size();
        const std::uint64_t most = std::min(share, pipe->speed.value_or(0) * max_run_time / 1000);
        const auto may_follow = [&](range next) {
            return !pipe->is_peer && next.pos() == work.span().end() &&
                   work.total_length() + next.length() <= most && pipes_at(map, next).empty() &&
                   may_correct(task, next, pipe);
        };
        while (i + 1 < blocks.size() && may_follow(blocks[i + 1])) work.add_range(blocks[++i]);
        fetch(map, work, pipe);
        std::erase(idle, pipe);
    }
}

void speed_up_corrections(segment_map& map, pipe_list& idle, const pass_inputs& task, std::size_t limit) {
    sweep(idle, [&](const pipe_snapshot* pipe) {
        prospect best;
        range chosen;
        for (const range& block : task.error_list) {
            prospect found = consider_joining(pipe, block, pipes_at(map, block), limit);
            if (found.time_left == 0 || found.time_left < best.time_left || !may_correct(task, block, pipe))
                continue;
            best = std::move(found);
            chosen = block;
        }
        if (best.time_left == 0) return false;
        for (const pipe_snapshot* replaced : best.replaced) map.remove_pipe_from_range(chosen, replaced);
        debug_assert(!is_fetched_from(map, chosen, pipe->source));
        fetch(map, rest_for(pipe, chosen, task.deliveries(chosen)), pipe);
        return true;
    });
}

} // namespace wendle

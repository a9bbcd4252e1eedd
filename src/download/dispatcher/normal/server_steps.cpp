#include "download/dispatcher/normal/server_steps.h"

#include "download/dispatcher/normal/choosers.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

namespace {

// Calls `find_work` for each pipe in order, and removes those for which it returns true.
template <class Function>
void sweep(pipe_list& idle, Function find_work) {
    pipe_list left;
    for (const pipe_snapshot* pipe : idle)
        if (!find_work(pipe)) left.push_back(pipe);
    idle = std::move(left);
}

// Removes the first pipe that satisfies `fits` and returns it, or returns null.
template <class Predicate>
const pipe_snapshot* take_first(pipe_list& pipes, Predicate fits) {
    const auto found = std::ranges::find_if(pipes, fits);
    if (found == pipes.end()) return nullptr;
    const pipe_snapshot* const pipe = *found;
    pipes.erase(found);
    return pipe;
}

bool may_overlap(const segment& candidate, const pipe_snapshot* pipe) {
    return candidate.is_wanted() && !candidate.lists(pipe) && pipe->own_ranges.contains(candidate.bytes);
}

bool join_segment(segment_map& map, const pipe_snapshot* pipe, std::size_t limit) {
    for (const segment& candidate : map.segments()) {
        if (!may_overlap(candidate, pipe) || candidate.pipes.size() >= limit) continue;
        map.add_pipe_to_range(candidate.bytes, pipe);
        return true;
    }
    return false;
}

bool replace_slower_pipe(segment_map& map, const pipe_snapshot* pipe, std::size_t limit) {
    for (const segment& candidate : map.segments()) {
        if (!may_overlap(candidate, pipe) || candidate.pipes.size() < limit) continue;
        const pipe_snapshot* const slowest = slowest_pipe(candidate);
        if (pipe->estimated_time(candidate.bytes) >= slowest->estimated_time(candidate.bytes)) continue;
        map.remove_pipe_from_range(candidate.bytes, slowest);
        map.add_pipe_to_range(candidate.bytes, pipe);
        return true;
    }
    return false;
}

} // namespace

void give_priority_ranges(segment_map& map, pipe_list& idle, std::span<const pipe_snapshot> pipes,
                          const range_queue& urgent) {
    range_list candidates = urgent.ranges();
    pipe_list busy_elsewhere;
    for (const pipe_snapshot& pipe : pipes) {
        if (pipe.current_ranges.ranges().empty()) continue;
        const std::uint64_t next_byte = pipe.current_ranges.ranges().front().pos();
        const auto fetched = std::ranges::lower_bound(candidates, next_byte, {}, &range::pos);
        if (fetched != candidates.end() && fetched->pos() == next_byte)
            candidates.erase(fetched);
        else if (pipe.can_take_work())
            busy_elsewhere.push_back(&pipe);
    }

    for (const range& candidate : candidates) {
        const auto owns = [&](const pipe_snapshot* pipe) { return pipe->own_ranges.contains(candidate); };
        const pipe_snapshot* chosen = take_first(idle, owns);
        if (!chosen) chosen = take_first(busy_elsewhere, owns);
        if (!chosen) continue;
        std::erase(busy_elsewhere, chosen); // an idle pipe may still have ranges that nobody needs
        map.remove_pipe(chosen);
        map.assign_sole(candidate, chosen);
    }
}

void read_through(segment_map& map, pipe_list& idle, bool cross_gaps, std::uint32_t additional_connect_time) {
    std::map<std::uint64_t, const pipe_snapshot*> server_positions;
    for (const pipe_snapshot* pipe : idle)
        if (pipe->position) server_positions.emplace(*pipe->position, pipe);

    pipe_list displaced;
    for (const auto& [position, pipe] : server_positions) {
        const segment* const ahead = segment_ahead(map, *pipe);
        if (!ahead || (!cross_gaps && ahead->bytes.pos() != position)) continue;
        if (!read_through_pays(*pipe, *ahead, additional_connect_time)) continue;
        displaced.insert(displaced.end(), ahead->pipes.begin(), ahead->pipes.end());
        map.assign_sole(ahead->bytes, pipe);
        map.add_pipe_to_range(range::between(position, ahead->bytes.pos()), pipe);
        std::erase(idle, pipe);
    }
    for (const pipe_snapshot* pipe : displaced)
        if (!map.lists(pipe) && std::ranges::find(idle, pipe) == idle.end()) idle.push_back(pipe);
}

void take_or_divide_segments(segment_map& map, pipe_list& idle, std::uint64_t average,
                             std::uint64_t min_divide_len) {
    sweep(idle, [&](const pipe_snapshot* pipe) {
        const range allowed = pipe->first_own_range();
        const segment* const best = best_segment(map, allowed);
        if (!best) return false;
        if (best->is_free()) {
            map.assign_sole(range::intersection(best->bytes, allowed), pipe);
            return true;
        }
        if (!allowed.is_contain(best->bytes)) return false;
        const std::uint64_t share = even_share(best->bytes.length(), average, min_divide_len);
        if (share == 0) return false;
        map.assign_sole(range(best->bytes.end() - share, share), pipe);
        return true;
    });
}

void overlap_segments(segment_map& map, pipe_list& idle, std::size_t usable_pipes) {
    const auto missing =
        static_cast<std::size_t>(std::ranges::count(map.segments(), false, &segment::downloaded));
    if (missing == 0) return;
    const std::size_t limit = std::max<std::size_t>(usable_pipes / missing, 2); // of pipes on one segment
    sweep(idle, [&](const pipe_snapshot* pipe) { return join_segment(map, pipe, limit); });
    sweep(idle, [&](const pipe_snapshot* pipe) { return replace_slower_pipe(map, pipe, limit); });
}

} // namespace wendle

#include "download/dispatcher/normal/server_steps.h"

#include "download/dispatcher/normal/choosers.h"
#include "download/dispatcher/normal/idle_pipes.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

namespace {

// Removes the first pipe that satisfies `fits` and returns it, or returns null.
template <class Predicate>
const pipe_snapshot* take_first(pipe_list& pipes, Predicate fits) {
    const auto found = std::ranges::find_if(pipes, fits);
    if (found == pipes.end()) return nullptr;
    const pipe_snapshot* const pipe = *found;
    pipes.erase(found);
    return pipe;
}

// Returns the pipes of the same kind.
pipe_list rivals_of(const pipe_snapshot* pipe, const segment& occupied) {
    pipe_list rivals = occupied.pipes;
    std::erase_if(rivals, [pipe](const pipe_snapshot* other) { return other->is_peer != pipe->is_peer; });
    return rivals;
}

// Returns true if a further pipe may be faster than all rivals. One of a source that has not been tried yet
// always may.
bool has_room(const pipe_snapshot* pipe, const pipe_list& rivals, std::size_t limit) {
    return rivals.size() < limit ||
           (!pipe->speed && std::ranges::find(rivals, pipe->source, &pipe_snapshot::source) == rivals.end());
}

// Moves the point at which a range is divided to a block's boundary, if both parts have several blocks. Then
// one source delivers each block, which is hashed while it is cached and names its source if it is wrong.
std::uint64_t align_division(range divided, std::uint64_t pos, std::uint64_t block_size) {
    constexpr std::uint64_t min_blocks = 4;
    if (std::min(pos - divided.pos(), divided.end() - pos) / block_size < min_blocks) return pos;
    return pos - pos % block_size;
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

void give_free_ranges(segment_map& map, pipe_list& idle, const range_queue& urgent) {
    range_list free;
    for (const range& candidate : urgent.ranges())
        for (const segment& each : map.overlapping(candidate))
            if (each.is_free()) free.push_back(range::intersection(each.bytes, candidate));
    for (const range& part : free)
        if (const pipe_snapshot* const pipe = take_first(
                idle, [&](const pipe_snapshot* each) { return each->first_own_range().is_contain(part); }))
            map.assign_sole(part, pipe);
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
        if (std::ranges::none_of(ahead->pipes, &pipe_snapshot::is_peer)) {
            displaced.insert(displaced.end(), ahead->pipes.begin(), ahead->pipes.end());
            map.assign_sole(ahead->bytes, pipe);
        } else {
            map.add_pipe_to_range(ahead->bytes, pipe);
        }
        map.add_pipe_to_range(range::between(position, ahead->bytes.pos()), pipe);
        std::erase(idle, pipe);
    }
    add_displaced(map, idle, displaced);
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

void take_or_divide_by_speed(segment_map& map, pipe_list& idle, std::uint32_t typical_speed,
                             std::uint64_t min_divide_len, std::uint64_t block_size) {
    sweep(idle, [&](const pipe_snapshot* pipe) {
        const range allowed = pipe->first_own_range();
        const segment* const slowest = slowest_segment(map, allowed, typical_speed, min_divide_len);
        if (!slowest) return false;
        if (slowest->is_free()) {
            map.assign_sole(range::intersection(slowest->bytes, allowed), pipe);
            return true;
        }
        // The present pipe keeps the front, also if that lies before what the new one has.
        const range divided =
            range::between(slowest->bytes.pos(), std::min(slowest->bytes.end(), allowed.end()));
        const std::uint64_t share = share_by_speed(
            divided.length(), *pipe, *fastest_pipe(slowest->pipes, slowest->bytes), min_divide_len);
        const std::uint64_t begin = align_division(divided, divided.end() - share, block_size);
        map.assign_sole(range::between(std::max(begin, allowed.pos()), divided.end()), pipe);
        return true;
    });
}

void overlap_segments(segment_map& map, pipe_list& idle, std::size_t limit, std::uint32_t peer_factor) {
    const auto may_take = [&](const pipe_snapshot* pipe, const segment& candidate) {
        const std::uint64_t most =
            pipe->is_peer ? std::uint64_t{peer_factor} * pipe->expected_length : range::open;
        return candidate.is_wanted() && candidate.bytes.length() <= most && !candidate.lists(pipe) &&
               pipe->own_ranges.contains(candidate.bytes);
    };
    sweep(idle, [&](const pipe_snapshot* pipe) {
        for (const segment& candidate : map.segments()) {
            if (!may_take(pipe, candidate) || !has_room(pipe, rivals_of(pipe, candidate), limit)) continue;
            map.add_pipe_to_range(candidate.bytes, pipe);
            return true;
        }
        return false;
    });
    sweep(idle, [&](const pipe_snapshot* pipe) {
        for (const segment& candidate : map.segments()) {
            if (!may_take(pipe, candidate)) continue;
            const pipe_list rivals = rivals_of(pipe, candidate);
            if (rivals.size() < limit) continue;
            const pipe_snapshot* const slowest = slowest_pipe(rivals, candidate.bytes);
            if (pipe->estimated_time(candidate.bytes) >= slowest->estimated_time(candidate.bytes)) continue;
            map.remove_pipe_from_range(candidate.bytes, slowest);
            map.add_pipe_to_range(candidate.bytes, pipe);
            return true;
        }
        return false;
    });
}

} // namespace wendle

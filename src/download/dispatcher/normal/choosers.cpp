#include "download/dispatcher/normal/choosers.h"

#include "download/dispatcher/normal/pieces.h"

#include <limits>

namespace wendle {

using plugin_support::range;

const segment* best_segment(const segment_map& map, range allowed) {
    const segment* best = nullptr;
    std::uint64_t best_score = 0;
    for (const segment& candidate : map.overlapping(allowed)) {
        if (!candidate.is_wanted()) continue;
        const std::uint64_t overlap = range::intersection(candidate.bytes, allowed).length();
        const std::uint64_t score = candidate.is_free() ? 2 * std::min(overlap, range::open / 2) : overlap;
        if (score <= best_score) continue;
        best = &candidate;
        best_score = score;
    }
    return best;
}

std::uint64_t even_share(std::uint64_t length, std::uint64_t average, std::uint64_t min_divide_len) {
    if (length / 2 < min_divide_len) return 0;
    const std::uint64_t part = std::max(average, min_divide_len);
    const std::uint64_t parts = std::max<std::uint64_t>(length / part / 2, 1);
    return std::min(parts * part, length / 2);
}

const segment* slowest_segment(const segment_map& map, range allowed, std::uint32_t typical_speed,
                               std::uint64_t min_divide_len) {
    const segment* best = nullptr;
    std::pair<bool, std::uint64_t> longest;
    for (const segment& candidate : map.overlapping(allowed)) {
        if (!candidate.is_wanted()) continue;
        const std::uint64_t length = range::intersection(candidate.bytes, allowed).length();
        if (!candidate.is_free() && length / 2 < min_divide_len) continue;
        const auto time = [&](const pipe_snapshot* pipe) {
            return pipe->time_left(candidate.bytes, typical_speed);
        };
        const std::pair priority(
            candidate.is_free(),
            candidate.is_free() ? length : std::ranges::min(candidate.pipes | std::views::transform(time)));
        if (best && priority <= longest) continue;
        best = &candidate;
        longest = priority;
    }
    return best;
}

std::uint64_t share_by_speed(std::uint64_t length, const pipe_snapshot& added, const pipe_snapshot& present,
                             std::uint64_t min_divide_len) {
    if (length / 2 < min_divide_len) return 0;
    if (!added.speed || !present.speed || !added.connect_time || !present.connect_time) return length / 2;
    const std::uint64_t lead = std::uint64_t{*present.speed} * *added.connect_time / 1000;
    const std::uint64_t speeds = std::uint64_t{*added.speed} + *present.speed;
    if (lead >= length || speeds == 0) return min_divide_len;
    const wide_integer share = wide_integer{length - lead} * *added.speed / speeds;
    return std::clamp(static_cast<std::uint64_t>(share), min_divide_len, length - min_divide_len);
}

const segment* segment_ahead(const segment_map& map, const pipe_snapshot& pipe) {
    for (const segment& walked : map.overlapping(range(*pipe.position, range::open))) {
        if (walked.bytes.pos() < *pipe.position) continue;
        if (walked.in_error || pipe.first_own_range().end() < walked.bytes.end()) return nullptr;
        if (!walked.downloaded) return &walked;
    }
    return nullptr;
}

bool read_through_pays(const pipe_snapshot& pipe, const segment& ahead,
                       std::uint32_t additional_connect_time) {
    // A pipe that has not been measured yet counts as the fastest there is, but only over a short gap.
    constexpr std::uint32_t unmeasured_speed = std::numeric_limits<std::uint32_t>::max();
    constexpr std::uint64_t max_unmeasured_gap = 512 * 1024;
    constexpr std::uint64_t max_time = std::numeric_limits<std::uint32_t>::max();

    const std::uint64_t gap = ahead.bytes.pos() - *pipe.position;
    if (!pipe.connect_time || (!pipe.speed && gap > max_unmeasured_gap)) return false;
    const std::uint32_t speed = pipe.speed.value_or(unmeasured_speed);
    const std::uint64_t reconnect_time = std::uint64_t{*pipe.connect_time} + additional_connect_time;
    if (speed * reconnect_time / 1000 < gap) return false;

    const std::uint64_t time = transfer_time(ahead.bytes.end() - *pipe.position, speed);
    return time <= max_time && std::ranges::all_of(ahead.pipes, [&](const pipe_snapshot* rival) {
               return time < rival->estimated_time(ahead.bytes);
           });
}

const pipe_snapshot* slowest_pipe(const pipe_list& pipes, range bytes) {
    return std::ranges::max(std::views::reverse(pipes), {},
                            [&](const pipe_snapshot* pipe) { return pipe->estimated_time(bytes); });
}

const pipe_snapshot* fastest_pipe(const pipe_list& pipes, range bytes) {
    return std::ranges::min(std::views::reverse(pipes), {},
                            [&](const pipe_snapshot* pipe) { return pipe->estimated_time(bytes); });
}

} // namespace wendle

#include "download/dispatcher/normal/stream_steps.h"

#include "download/dispatcher/normal/idle_pipes.h"

namespace wendle {

using plugin_support::range;

namespace {

constexpr std::uint64_t time_to_measure = 5000; // ms that a stream of unknown speed may cost

bool can_stream(const pipe_snapshot& pipe) {
    return !pipe.ready && !pipe.held && !pipe.own_ranges.ranges().empty();
}

// Returns the milliseconds in which these pipes can fetch all that is missing.
std::uint64_t time_for_rest(const pipe_list& pipes, const pass_inputs& task, std::uint32_t typical_speed) {
    std::uint64_t speed = 0;
    for (const pipe_snapshot* pipe : pipes) speed += pipe->speed.value_or(typical_speed);
    return transfer_time(task.undownloaded.total_length(),
                         static_cast<std::uint32_t>(std::min<std::uint64_t>(speed, UINT32_MAX)));
}

std::uint64_t last_needed_byte(const pass_inputs& task) {
    const std::uint64_t missing = task.undownloaded.span().end();
    return task.error_list.empty() ? missing : std::max(missing, task.error_list.back().end());
}

// What a stream could still bring from a position on.
enum class usefulness {
    none,
    as_rival, // only what pipes with ranges are fetching too
    needed,
};

usefulness rate(const segment_map& map, const pass_inputs& task, const pipe_snapshot& stream,
                std::uint64_t pos) {
    const auto index = static_cast<std::size_t>(&stream - task.pipes.data());
    const auto has_worker = [](const segment& each) {
        return std::ranges::any_of(each.pipes, &pipe_snapshot::ready);
    };
    usefulness found = usefulness::none;
    for (const segment& ahead : map.overlapping(range(pos, range::open)))
        if (ahead.is_wanted())
            found = std::max(found, has_worker(ahead) ? usefulness::as_rival : usefulness::needed);
    for (const range& block : task.error_list) {
        if (found == usefulness::needed) break;
        if (pos < block.end() && task.may_correct(block, index))
            found = std::ranges::any_of(map.overlapping(block), has_worker) ? usefulness::as_rival
                                                                            : usefulness::needed;
    }
    return found;
}

} // namespace

void place_streams(segment_map& map, pipe_list& idle, const pass_inputs& task, std::uint32_t typical_speed) {
    pipe_list usable, displaced;
    for (const pipe_snapshot& pipe : task.pipes)
        if (pipe.can_take_work()) usable.push_back(&pipe);
    const std::uint64_t deadline = time_for_rest(usable, task, typical_speed);
    for (const pipe_snapshot& stream : task.pipes) {
        if (!can_stream(stream) || !stream.at_work()) continue;
        const std::uint64_t next = stream.current_ranges.ranges().front().pos();
        const std::uint32_t speed = stream.speed.value_or(typical_speed);
        for (const segment& ahead : map.overlapping(range(next, range::open))) {
            if (!ahead.is_wanted()) continue;
            const std::uint64_t begin = std::max(ahead.bytes.pos(), next);
            if (begin > next && transfer_time(begin - next, speed) >= deadline) break;
            const std::uint64_t time = stream.time_left(ahead.bytes, typical_speed);
            const bool is_first = std::ranges::all_of(ahead.pipes, [&](const pipe_snapshot* rival) {
                return time < rival->time_left(ahead.bytes, typical_speed);
            });
            if (!is_first) continue;
            displaced.insert(displaced.end(), ahead.pipes.begin(), ahead.pipes.end());
            map.assign_sole(range::between(begin, ahead.bytes.end()), &stream);
            break;
        }
    }
    add_displaced(map, idle, displaced);
}

void plan_streams(const segment_map& map, const pass_inputs& task, const pipe_list& workers,
                  bool may_end_streams, std::vector<assignment>& plan) {
    const std::uint64_t time_of_others = workers.empty() ? unknown_time : time_for_rest(workers, task, 0);
    const std::uint64_t end = last_needed_byte(task);

    const auto goes_on = [&](const pipe_snapshot& stream) {
        if (!stream.speed || map.lists(&stream)) return true;
        const std::uint64_t next = stream.current_ranges.ranges().front().pos();
        const usefulness use = rate(map, task, stream, next);
        return use == usefulness::needed ||
               (use == usefulness::as_rival && transfer_time(end - next, *stream.speed) < time_of_others);
    };
    const auto should_begin = [&](const pipe_snapshot& stream) {
        const std::uint64_t time = stream.speed ? transfer_time(end, *stream.speed) : time_to_measure;
        return (workers.empty() || time < time_of_others / 2) &&
               rate(map, task, stream, 0) != usefulness::none;
    };
    bool has_begun = false;
    for (std::size_t i = 0; i < task.pipes.size(); ++i) {
        const pipe_snapshot& stream = task.pipes[i];
        if (!can_stream(stream) || (stream.at_work() && goes_on(stream))) continue;
        if (!has_begun && should_begin(stream)) {
            plan.push_back({i, stream.own_ranges});
            has_begun = true;
        } else if (stream.at_work() && may_end_streams) {
            plan.push_back({i, {}});
        }
    }
}

} // namespace wendle

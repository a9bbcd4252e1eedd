#include "download/dispatcher/normal/file_pass.h"

#include "download/dispatcher/normal/correction_steps.h"
#include "download/dispatcher/normal/server_steps.h"
#include "download/dispatcher/normal/stream_steps.h"
#include "plugin_support/base/assertion.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_queue;

namespace {

constexpr std::uint64_t min_size_for_priority = 20 << 20; // with several servers

// Returns the average of the speeds that are known.
std::uint32_t average_speed(const std::vector<pipe_snapshot>& pipes) {
    constexpr std::uint32_t guess = 1 << 20;
    std::uint64_t sum = 0, count = 0;
    for (const pipe_snapshot& pipe : pipes) {
        sum += pipe.speed.value_or(0);
        count += pipe.speed.has_value();
    }
    return sum == 0 ? guess : static_cast<std::uint32_t>(sum / count);
}

// Returns true if the pipe's source has all of the ranges that it is not fetching already.
bool can_deliver(const pipe_snapshot& pipe, range_queue ranges) {
    ranges.subtract(pipe.current_ranges);
    return pipe.own_ranges.contains(ranges);
}

bool names_a_pipe_twice(const std::vector<assignment>& plan) {
    return std::ranges::adjacent_find(plan, {}, &assignment::pipe) != plan.end();
}

} // namespace

file_pass::file_pass(const pass_inputs& task, const pass_rules& rules)
    : task_(task), rules_(rules), typical_speed_(average_speed(task.pipes)),
      peer_rules_{{task.block_size, rules.min_divide_len_between_sources},
                  rules.multiplicator_for_expect_len},
      error_set_(task.error_list), map_(task.file_size, task.undownloaded) {
    debug_assert(!task.pipes.empty() && task.block_size != 0);
    debug_assert(rules.min_divide_len != 0 && rules.min_divide_len_between_sources != 0);
    for (const range& block : task.error_list) map_.mark_error(block);
    for (const pipe_snapshot& pipe : task.pipes)
        if (pipe.ready && !pipe.held) place_pipe(pipe);
    if (rules.dispatch_enabled) place_streams(map_, servers_, task, typical_speed_);
    map_.extend_lone_pipes();
}

void file_pass::place_pipe(const pipe_snapshot& pipe) {
    range_queue current;
    pipe.current_ranges.intersect_range_to(range(0, task_.file_size), current);
    const bool goes_on = has_missing_bytes(current) && !task_.reassign_ranges.intersects(current);
    if (goes_on)
        for (const range& bytes : current.ranges()) map_.add_pipe_to_range(bytes, &pipe);

    if (!pipe.can_take_work()) return;
    if (!pipe.is_peer) {
        if (!goes_on && servers_.size() < rules_.max_dispatch_server_pipe_count) servers_.push_back(&pipe);
    } else if (peers_.idle.size() + peers_.topup.size() < rules_.max_dispatch_p2p_pipe_count) {
        if (!goes_on)
            peers_.idle.push_back(&pipe);
        else if (current.total_length() <= pipe.expected_length)
            peers_.topup.push_back(&pipe);
    }
}

void file_pass::serve_one_source() {
    begin_corrections(map_, servers_, task_);
    give_priority_ranges(map_, servers_, task_.pipes, urgent_ranges());
    read_on();
    const std::uint64_t average = task_.undownloaded.total_length() / task_.pipes.size();
    take_or_divide_segments(map_, servers_, average, rules_.min_divide_len);
}

void file_pass::serve_several_sources() {
    begin_corrections(map_, servers_, task_);
    begin_corrections(map_, peers_.idle, task_);
    begin_corrections(map_, peers_.topup, task_);
    read_on();
    if (!peers_.empty())
        serve_peers_first();
    else if (task_.file_size > min_size_for_priority)
        give_free_ranges(map_, servers_, urgent_ranges());
    take_or_divide_by_speed(map_, servers_, typical_speed_, rules_.min_divide_len_between_sources,
                            task_.block_size);
    give_any_pieces(map_, peers_, peer_rules_);
}

void file_pass::read_on() {
    read_through(map_, servers_, rules_.dispatch_enabled, rules_.additional_connect_time);
}

void file_pass::serve_peers_first() {
    give_candidates(map_, peers_, urgent_ranges(), peer_rules_);
    give_candidates(map_, peers_, unaligned_fragments(task_.undownloaded, task_.block_size, task_.file_size),
                    peer_rules_);
    give_candidates(map_, peers_, task_.rare, peer_rules_);
}

bool file_pass::has_missing_bytes(const range_queue& ranges) const {
    return task_.undownloaded.intersects(ranges) || error_set_.intersects(ranges);
}

bool file_pass::can_still_divide() const {
    const std::uint64_t min = std::max(rules_.min_divide_len, rules_.min_divide_len_between_sources);
    const auto can_be_divided = [&](const segment& each) {
        return each.is_wanted() && each.bytes.length() / 2 >= min;
    };
    return std::ranges::any_of(map_.segments(), can_be_divided) &&
           std::ranges::any_of(servers_, [&](const pipe_snapshot* pipe) {
               return pipe->first_own_range().is_contain(range(0, task_.file_size));
           });
}

range_queue file_pass::urgent_ranges() const {
    range_queue urgent;
    task_.priority.intersect_to(task_.undownloaded, urgent);
    urgent.subtract(error_set_);
    return urgent;
}

void file_pass::overlap() {
    debug_assert(!can_still_divide());
    const std::size_t server_limit = overlap_limit(false), peer_limit = overlap_limit(true);
    speed_up_corrections(map_, servers_, task_, server_limit);
    speed_up_corrections(map_, peers_.idle, task_, peer_limit);
    speed_up_corrections(map_, peers_.topup, task_, peer_limit);
    overlap_segments(map_, servers_, server_limit, 0);
    overlap_segments(map_, peers_.idle, peer_limit, rules_.multiplicator_for_expect_len);
    overlap_segments(map_, peers_.topup, peer_limit, 1);
}

std::size_t file_pass::overlap_limit(bool peers) const {
    constexpr std::ptrdiff_t least = 2;
    const auto usable = std::ranges::count_if(task_.pipes, [peers](const pipe_snapshot& pipe) {
        return pipe.can_take_work() && pipe.is_peer == peers;
    });
    const auto missing = std::ranges::count(map_.segments(), false, &segment::downloaded);
    return static_cast<std::size_t>(missing == 0 ? least : std::max(usable / missing, least));
}

std::vector<assignment> file_pass::assignments() const {
    std::map<const pipe_snapshot*, range_queue> mapped = map_.ranges_by_pipe();
    std::vector<assignment> plan;
    pipe_list workers;
    for (std::size_t i = 0; i < task_.pipes.size(); ++i) {
        const pipe_snapshot& pipe = task_.pipes[i];
        if (!pipe.ready) continue;
        range_queue& ranges = mapped[&pipe];
        // A request names one range. The later ones are free again in the next pass.
        if (!pipe.is_peer && !ranges.ranges().empty()) ranges = up_to_last_missing(ranges.ranges().front());
        // What a peer was on its way to may have gone to another one.
        if (pipe.is_peer && !has_missing_bytes(ranges)) ranges.clear();
        debug_assert(can_deliver(pipe, ranges));
        if (!ranges.ranges().empty()) workers.push_back(&pipe);
        // A pipe that has asked for work is answered even if there is none.
        if (ranges != pipe.current_ranges || pipe.awaits_ranges()) plan.push_back({i, std::move(ranges)});
    }
    plan_streams(map_, task_, workers, rules_.dispatch_enabled, plan);
    std::ranges::sort(plan, {}, &assignment::pipe);
    debug_assert(!names_a_pipe_twice(plan));
    return plan;
}

range_queue file_pass::up_to_last_missing(range bytes) const {
    std::uint64_t end = bytes.pos();
    for (const segment& each : map_.overlapping(bytes))
        if (!each.downloaded || each.in_error) end = std::min(each.bytes.end(), bytes.end());
    return end == bytes.pos() ? range_queue() : range_queue(range::between(bytes.pos(), end));
}

} // namespace wendle

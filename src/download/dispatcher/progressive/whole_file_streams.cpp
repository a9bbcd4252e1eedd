#include "download/dispatcher/progressive/whole_file_streams.h"

#include "download/dispatcher/wrappers/resource_wrapper.h"

namespace wendle {
namespace {

// Returns true if some block may not be corrected by any of the pipes.
bool has_hopeless_block(const progressive_pipes& pipes, dispatch_job& job) {
    for (sequential_range_iterator entry(job.queue()); !entry.is_end(); entry.next()) {
        const auto can_deliver = [&](const progressive_pipe* pipe) {
            return job.part_for(*pipe, *entry).length() != 0;
        };
        if (entry->is_correction && !entry->ptr && std::ranges::none_of(pipes, can_deliver)) return true;
    }
    return false;
}

// Returns the milliseconds in which these pipes will have delivered all that is needed; unknown_time if they
// cannot, and 0 while their speed is unknown.
std::uint64_t time_for_rest(const progressive_pipes& pipes, std::vector<dispatch_job>& jobs) {
    std::uint64_t length = 0;
    for (dispatch_job& job : jobs) {
        if (has_hopeless_block(pipes, job)) return unknown_time;
        length += job.queue().total_length();
    }
    std::uint64_t speed = 0;
    bool is_at_work = false;
    for (const progressive_pipe* pipe : pipes) {
        if (!pipe->has_plan() || pipe->is_silent()) continue;
        is_at_work = true;
        speed += pipe->speed();
    }
    if (!is_at_work) return unknown_time;
    return speed == 0 ? 0 : length / speed * 1000;
}

} // namespace

void plan_whole_file_streams(const progressive_pipes& pipes, std::vector<dispatch_job>& jobs) {
    progressive_pipes streams, others;
    for (progressive_pipe* pipe : pipes) {
        if (pipe->is_ready())
            others.push_back(pipe);
        else if (!pipe->wrapper().ranges().can_download.ranges().empty())
            streams.push_back(pipe);
    }
    if (streams.empty()) return;

    std::uint64_t end = 0; // of what is needed
    for (dispatch_job& job : jobs) end = std::max(end, job.queue().end_position());
    const std::uint64_t time_of_others = time_for_rest(others, jobs);
    if (time_of_others == 0) return;
    for (progressive_pipe* stream : streams) {
        if (stream->has_plan()) {
            const std::uint64_t next = stream->planned.span().pos();
            const bool is_too_slow =
                stream->speed() != 0 && next < end && stream->time_for(end - next) > time_of_others;
            // The origin goes on whatever the others seem to be able to do: it would have to start over.
            if (next >= end || (is_too_slow && !stream->wrapper().resource().is_origin()))
                stream->planned.clear();
        } else if (end != 0 &&
                   (time_of_others == unknown_time || stream->time_for(end) < time_of_others / 2)) {
            stream->planned = stream->wrapper().ranges().can_download;
            return;
        }
    }
}

} // namespace wendle

/*
 * Gives a server pipe a single range, found by walking a job's queue in play order. A pipe without
 * a plan takes unclaimed bytes, or joins in on an entry whose pipe would be late; once the
 * requests are done, help() lets an idle one join the entry with the longest wait. Both ways of
 * joining end in share(), which keeps the plans of the pipes involved and the queue in step.
 */
#include "download/dispatcher/progressive/server_data_pipe.h"

namespace wendle {

using plugin_support::range;

namespace {

constexpr std::uint64_t max_delay = 5000;      // ms that others wait for a slow pipe
constexpr std::uint64_t reconnect_time = 1000; // ms that leaving its place may cost a pipe
constexpr std::uint64_t min_share = 16 * 1024; // bytes that are worth a request

// Returns the milliseconds until one of the pipes that fetch an entry has done so.
std::uint64_t time_until_delivered(const range_entry& entry) {
    // The entry must have a pipe; both callers check that first.
    const std::uint64_t time = entry.ptr->time_left(entry.r);
    return entry.helper ? std::min(time, entry.helper->time_left(entry.r)) : time;
}

} // namespace

bool server_data_pipe::request(dispatch_job& job) {
    if (has_plan()) return true;
    dispatch_range_queue& queue = job.queue();
    for (sequential_range_iterator entry(queue); !entry.is_end(); entry.next()) {
        const range part = job.part_for(*this, *entry);
        if (part.length() == 0) continue;
        if (!entry->ptr) {
            take(job, entry.get(), part);
            return true;
        }
        const std::uint64_t wait = time_until_delivered(*entry);
        const bool is_urgent = queue.distance(entry->r.pos()) < job.window() && wait != unknown_time;
        // Taking over must pay clearly. With a wait of 12000 ms, a part that takes 4000 ms
        // qualifies, as 5000 is below 6000, but one that takes 5500 ms does not.
        if (is_urgent && wait > max_delay && (time_for(part.length()) + reconnect_time) < wait / 2) {
            share(queue, entry.get(), part);
            return true;
        }
    }
    return false;
}

bool server_data_pipe::help(dispatch_job& job) {
    if (has_plan()) return true;
    auto slowest = job.queue().end();
    range part_of_slowest;
    std::uint64_t longest_wait = 0;
    for (sequential_range_iterator entry(job.queue()); !entry.is_end(); entry.next()) {
        if (!entry->ptr || time_until_delivered(*entry) <= longest_wait) continue;
        const range part = job.part_for(*this, *entry);
        // An entry that already has a helper is considered only if this pipe would finish sooner,
        // because share() puts it in the helper's place.
        if (part.length() == 0 ||
            (entry->helper && time_for(part.length()) >= entry->helper->time_left(entry->r)))
            continue;
        slowest = entry.get();
        part_of_slowest = part;
        longest_wait = time_until_delivered(*entry);
    }
    if (slowest == job.queue().end()) return false;
    share(job.queue(), slowest, part_of_slowest);
    return true;
}

void server_data_pipe::take(dispatch_job& job, entry_iterator entry, range part) {
    const progressive_strategy& strategy = job.strategy();
    // Near the play position pieces are small, so that all pipes work for the next seconds of playing.
    const std::uint64_t most =
        std::max(job.distance_from_start(part.pos()) / 2, strategy.server_first_length);
    // At 1000000 bytes per second, five seconds are 5000000 bytes, but 2 MiB from the start the
    // limit is 1 MiB. An unknown speed gives 128 KiB.
    const std::uint64_t length =
        speed() == 0 ? strategy.server_first_length
                     : std::clamp(speed() * strategy.server_seconds, strategy.server_default_length, most);
    const bool is_block = entry->second.is_correction;
    // A rest of up to 16 KiB is taken along instead of being left as a request of its own: with a
    // length of 128 KiB, a part of 140 KiB is taken whole.
    if (!is_block && length + min_share < part.length()) part.set_length(length);
    // A block is claimed as a whole entry, so that it is not split.
    job.queue().assign(entry, is_block ? entry->second.r : part, this);
    planned = part;
}

void server_data_pipe::share(dispatch_range_queue& queue, entry_iterator entry, range part) {
    range_entry& shared = entry->second;
    const std::uint64_t speeds = shared.ptr->speed() + speed();
    // Nonzero speeds keep the division below meaningful, and two minimum shares keep the clamp's
    // lower bound from exceeding its upper one.
    const bool can_divide = !shared.is_correction && !shared.helper && shared.ptr->speed() != 0 &&
                            speed() != 0 && part.length() >= 2 * min_share;
    if (can_divide) {
        // Divides by speed: of 300 KiB, a pipe twice as fast as the other takes 200 KiB.
        const double exact = static_cast<double>(part.length()) * speed() / speeds;
        const std::uint64_t length =
            std::clamp(static_cast<std::uint64_t>(exact), min_share, part.length() - min_share);
        // The end is taken, since the other pipe is working from the front.
        part = range(part.end() - length, length);
        shared.ptr->planned.remove_range(part);
        queue.assign(entry, part, this);
    } else {
        // The replaced helper must drop these bytes, or it would go on fetching them.
        if (shared.helper) shared.helper->planned.remove_range(shared.r);
        shared.helper = this;
    }
    planned = part;
}

} // namespace wendle

/*
 * Fills a peer's plan up to an amount that follows its speed, by walking a job's queue in play
 * order and claiming the unclaimed parts that the peer has. Claims are entered both in the queue
 * and in `planned`, which must agree.
 */
#include "download/dispatcher/progressive/peer_data_pipe.h"

#include "platform/threads/clock.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;

namespace {

constexpr std::uint64_t page = 4096;
constexpr std::uint64_t adjust_interval = 1000; // ms

// Rounds up to a multiple of `unit`: 5000 with a unit of 4096 gives 8192, while 8192 stays as it
// is.
constexpr std::uint64_t round_up(std::uint64_t length, std::uint64_t unit) {
    return (length + unit - 1) / unit * unit;
}

} // namespace

bool peer_data_pipe::request(dispatch_job& job) {
    adjust_expected_length(job.strategy().peer_unit);
    const std::uint64_t enough = std::max(expected_length_, speed() * job.strategy().seconds_per_request);
    const std::uint64_t present = planned.total_length();
    if (present >= enough) return true;

    dispatch_range_queue& queue = job.queue();
    std::uint64_t wanted = round_up(enough - present, page);
    for (sequential_range_iterator entry(queue); !entry.is_end() && wanted > 0; entry.next()) {
        const std::uint64_t distance = queue.distance(entry->r.pos());
        if (distance >= job.window()) break;
        if (entry->ptr || entry->is_correction) continue;
        // An entry that reaches beyond the window is used only up to the window's end.
        const range urgent(entry->r.pos(), std::min(entry->r.length(), job.window() - distance));
        range_list parts;
        wrapper().ranges().can_download.intersect_range_to(urgent, parts);
        for (range part : parts) {
            // An excess of up to one page is taken along, to leave no tiny rest. With 8192 wanted,
            // a part of 12000 is taken whole, but one of 13000 is cut to 8192.
            if (part.length() > wanted + page) part.set_length(wanted);
            // Looked up anew for each part, as assigning the one before may have split the entry.
            queue.assign(queue.find(part.pos()), part, this);
            planned.add_range(part);
            wanted -= std::min(part.length(), wanted);
            if (wanted == 0) break;
        }
    }
    return !planned.ranges().empty();
}

void peer_data_pipe::adjust_expected_length(std::uint32_t unit) {
    const std::uint64_t now = platform::tick64();
    if (wrapper().speed().received_bytes() == 0 || now - last_adjust_ <= adjust_interval) return;
    last_adjust_ = now;
    // Rises at once but falls by one unit per adjustment: from 65536, with a unit of 8192 and a
    // speed of 20000, it goes to 57344 and not to 24576. The inner minimum keeps the subtraction
    // from wrapping.
    expected_length_ = std::max(round_up(speed() + 1, unit),
                                expected_length_ - std::min<std::uint64_t>(expected_length_, unit));
}

} // namespace wendle

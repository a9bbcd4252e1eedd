/*
 * Estimates how long a pipe would take to fetch a range, or to finish one that it is working
 * towards.
 */
#include "download/dispatcher/normal/pipe_snapshot.h"

namespace wendle {

std::uint64_t pipe_snapshot::estimated_time(plugin_support::range bytes) const {
    const std::uint64_t transfer = transfer_time(bytes.length(), speed.value_or(0));
    if (transfer == unknown_time || position == bytes.pos()) return transfer;
    return connect_time ? transfer + *connect_time : unknown_time;
}

std::uint64_t pipe_snapshot::time_left(plugin_support::range bytes, std::uint32_t typical_speed) const {
    const bool is_under_way = !is_peer && current_ranges.intersects(bytes);
    // A pipe fetching 100 to 500 needs 300 bytes to finish 300 to 400, because it reads what lies
    // before them first. For a peer only the 100 bytes themselves count.
    const std::uint64_t next_byte = is_under_way ? current_ranges.ranges().front().pos() : bytes.pos();
    return transfer_time(bytes.end() - next_byte, speed.value_or(typical_speed));
}

} // namespace wendle

#pragma once

#include "download/dispatcher/speed/speed.h"
#include "plugin_support/ranges/range_queue.h"

#include <optional>
#include <string>
#include <vector>

namespace wendle {

// What a dispatch pass knows of one pipe.
struct pipe_snapshot {
    plugin_support::range_queue current_ranges; // what it is fetching
    plugin_support::range_queue own_ranges;     // what its source can deliver; nothing while it is closed
    bool ready = true;                          // its source serves ranges
    bool held = false;                          // it must not be given work at present
    std::optional<std::uint64_t> position;      // the next byte of the body that it is connected to
    std::optional<std::uint32_t> speed;         // bytes per second
    std::optional<std::uint32_t> connect_time;  // ms
    std::string source;                         // identifies its resource
    bool is_peer = false;                       // its source has only parts of the file
    std::uint32_t expected_length = 64 * 1024;  // of a peer's assignment

    bool can_take_work() const { return ready && !held && !own_ranges.ranges().empty(); }
    bool at_work() const { return !current_ranges.ranges().empty(); }
    // Returns true if it has a connection and nothing to fetch.
    bool awaits_ranges() const { return !at_work() && !own_ranges.ranges().empty(); }
    // Returns the first of its own ranges, which must not be empty. For a server that is the whole file.
    plugin_support::range first_own_range() const { return own_ranges.ranges().front(); }
    // Returns the milliseconds that it would need for `bytes`, with a new connection unless it stands at
    // their start, or unknown_time.
    std::uint64_t estimated_time(plugin_support::range bytes) const;
    // Returns the milliseconds until it has fetched `bytes`, if it is at them or on its way there. A pipe
    // that has not been measured counts with `typical_speed`.
    std::uint64_t time_left(plugin_support::range bytes, std::uint32_t typical_speed) const;
};

using pipe_list = std::vector<const pipe_snapshot*>;

} // namespace wendle

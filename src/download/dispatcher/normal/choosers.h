// The rules by which a dispatch pass chooses work for an idle server pipe. They change nothing.
#pragma once

#include "download/dispatcher/normal/segment_map.h"

namespace wendle {

// Returns the wanted segment that has the most bytes inside `allowed`, where a free one counts double.
// Returns the first on a tie, and null if there is none.
const segment* best_segment(const segment_map& map, plugin_support::range allowed);

// Returns how many bytes at the end of an occupied segment of `length` go to a further pipe, or 0 if it is
// too short for two parts of `min_divide_len`. The share is a multiple of `average`, each pipe's part of all
// that is missing, so that pipes which come one after another end up with equal parts.
std::uint64_t even_share(std::uint64_t length, std::uint64_t average, std::uint64_t min_divide_len);

// Returns the wanted segment in `allowed` that a server of another speed should work on: the largest free
// one, or else the occupied one that will take longest. Returns null if none can be divided into two parts of
// `min_divide_len`.
const segment* slowest_segment(const segment_map& map, plugin_support::range allowed,
                               std::uint32_t typical_speed, std::uint64_t min_divide_len);

// Returns how many of the last bytes of an occupied segment a new pipe takes from `present`, so that both end
// at the same time.
std::uint64_t share_by_speed(std::uint64_t length, const pipe_snapshot& added, const pipe_snapshot& present,
                             std::uint64_t min_divide_len);

// Returns the next missing segment that a pipe with a position would reach by reading on. Returns null if the
// file or its own range ends, or a block under correction begins, before the end of that segment.
const segment* segment_ahead(const segment_map& map, const pipe_snapshot& pipe);

// Returns true if a pipe with a position should read on up to the end of `ahead`: the bytes in between cost
// less than a new connection, and it would finish before every pipe that is there now.
bool read_through_pays(const pipe_snapshot& pipe, const segment& ahead,
                       std::uint32_t additional_connect_time);

// Each returns one of the pipes: the one that needs the longest for `bytes`, or the shortest. It is the later
// one on a tie.
const pipe_snapshot* slowest_pipe(const pipe_list& pipes, plugin_support::range bytes);
const pipe_snapshot* fastest_pipe(const pipe_list& pipes, plugin_support::range bytes);

} // namespace wendle

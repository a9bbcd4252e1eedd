// The steps by which a dispatch pass finds work for idle server pipes. Each edits the map, and takes the
// pipes that got work out of `idle`; the others stay for the next step. Every idle pipe can take work.
#pragma once

#include "download/dispatcher/normal/segment_map.h"

#include <span>

namespace wendle {

// Gives each of the `urgent` ranges that no pipe is about to fetch to an idle pipe, or failing that to one of
// `pipes` that is at work on something else.
void give_priority_ranges(segment_map& map, pipe_list& idle, std::span<const pipe_snapshot> pipes,
                          const plugin_support::range_queue& urgent);

// Lets pipes that stand in an unfinished body read on into the next missing segment, where that pays; through
// downloaded bytes only with `cross_gaps`. Pipes that lose all their work by this become idle.
void read_through(segment_map& map, pipe_list& idle, bool cross_gaps, std::uint32_t additional_connect_time);

// Gives each pipe the best segment if that is free, and otherwise an even share of it. `average` is each
// pipe's part of all that is missing.
void take_or_divide_segments(segment_map& map, pipe_list& idle, std::uint64_t average,
                             std::uint64_t min_divide_len);

// Lets pipes fetch what others are fetching already, so that a slow one does not hold up the end. They join a
// segment that has room, or else replace a slower pipe. `usable_pipes` counts those that can take work.
void overlap_segments(segment_map& map, pipe_list& idle, std::size_t usable_pipes);

} // namespace wendle

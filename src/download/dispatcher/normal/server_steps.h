// The steps by which a dispatch pass finds work for idle server pipes; the last one is also for peers. Each
// edits the map, and takes the pipes that got work out of `idle`; the others stay for the next step. Every
// idle pipe can take work.
#pragma once

#include "download/dispatcher/normal/segment_map.h"

#include <span>

namespace wendle {

// Gives each of the `urgent` ranges that no pipe is about to fetch to an idle pipe, or failing that to one of
// `pipes` that is at work on something else.
void give_priority_ranges(segment_map& map, pipe_list& idle, std::span<const pipe_snapshot> pipes,
                          const plugin_support::range_queue& urgent);

// Gives each of the `urgent` ranges that nobody fetches to the first idle pipe that has it.
void give_free_ranges(segment_map& map, pipe_list& idle, const plugin_support::range_queue& urgent);

// Lets pipes that stand in an unfinished body read on into the next missing segment, where that pays; through
// downloaded bytes only with `cross_gaps`. They take it from other servers, of which those that lose all
// their work by this become idle, but not from peers.
void read_through(segment_map& map, pipe_list& idle, bool cross_gaps, std::uint32_t additional_connect_time);

// Gives each pipe the best segment if that is free, and otherwise an even share of it. `average` is each
// pipe's part of all that is missing.
void take_or_divide_segments(segment_map& map, pipe_list& idle, std::uint64_t average,
                             std::uint64_t min_divide_len);

// The same for pipes of several sources, of different speeds: each takes the largest free segment, or else a
// share, in proportion to its speed, of the one that will take longest. A large share begins with a block.
void take_or_divide_by_speed(segment_map& map, pipe_list& idle, std::uint32_t typical_speed,
                             std::uint64_t min_divide_len, std::uint64_t block_size);

// Lets pipes fetch what others are fetching already, so that a slow one does not hold up the end. They join a
// segment that has fewer than `limit` pipes of their kind, or else replace a slower one of these. A peer
// takes only segments of up to `peer_factor` times its expected length.
void overlap_segments(segment_map& map, pipe_list& idle, std::size_t limit, std::uint32_t peer_factor);

} // namespace wendle

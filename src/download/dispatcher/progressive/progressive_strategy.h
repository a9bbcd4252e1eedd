#pragma once

#include <cstdint>

namespace wendle {

// How far ahead of the play position a task in play mode fetches, and how much at a time.
struct progressive_strategy {
    std::uint64_t min_base_window; // bytes, as is the next
    std::uint64_t max_base_window;

    // A request to a server lasts for some seconds at the pipe's speed. That is long enough for round trips
    // not to count, and short enough to wait for. While the speed is unknown, a request is small.
    std::uint32_t server_seconds = 5;
    std::uint64_t server_default_length = 32 * 1024;
    std::uint64_t server_first_length = 128 * 1024;

    // A peer is asked for this many seconds of data, in units of `peer_unit` bytes.
    std::uint32_t seconds_per_request = 2;
    std::uint32_t peer_unit;
};

inline constexpr progressive_strategy single_file_strategy{
    .min_base_window = 512 * 1024, .max_base_window = 8 * 1024 * 1024, .peer_unit = 8192};
inline constexpr progressive_strategy bt_strategy{
    .min_base_window = 4 * 1024 * 1024, .max_base_window = 6 * 1024 * 1024, .peer_unit = 4096};

} // namespace wendle

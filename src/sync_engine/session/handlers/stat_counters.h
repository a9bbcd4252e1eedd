// What the engine counts for its statistics records. Whoever reports a map clears it. Frame thread only.
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace halvesta {

using stat_counter_map = std::map<std::string, std::uint64_t>;

inline stat_counter_map event_counters;    // "protocol_st_2"
inline stat_counter_map upload_counters;   // "up_st"
inline stat_counter_map download_counters; // "down_st"

// The code of a path that the engine works on and that has no node any more.
inline constexpr std::uint32_t path_without_node = 30402;

// Counts an event under its code.
inline void count_stat_code(std::uint32_t code) {
    ++event_counters[std::to_string(code)];
}

// Counts a result of the server under a key like "324_10211".
inline void count_server_code(std::uint32_t prefix, std::uint32_t code) {
    ++event_counters[std::to_string(prefix) + '_' + std::to_string(code)];
}

} // namespace halvesta

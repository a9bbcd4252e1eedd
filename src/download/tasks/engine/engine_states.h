#pragma once

#include "download/tasks/records/connect_info.h"

namespace ferrant {

// One kind of line about a run that the task's client shows.
struct engine_state {
    line_level level;
    std::int32_t number;
};

namespace state {

using enum line_level;

inline constexpr engine_state progress_file_missing{error, 27}; // with the progress file and the data file
inline constexpr engine_state cannot_continue{error, 28};       // likewise
inline constexpr engine_state started{info, 29};
inline constexpr engine_state search_started{info, 30};
inline constexpr engine_state correcting_bytes{info, 31}; // with their number
inline constexpr engine_state completed{info, 32};
inline constexpr engine_state failed{error, 33};
inline constexpr engine_state stopped{info, 34};
inline constexpr engine_state no_mirror_found{info, 37};
inline constexpr engine_state hub_has_failed{warning, 38};
inline constexpr engine_state origin_size{info, 39}; // with the size
inline constexpr engine_state other_size_refused{warning, 45};
inline constexpr engine_state small_size_refused{warning, 46};
inline constexpr engine_state mirrors_found{info, 49}; // with their number
inline constexpr engine_state hub_knows_other_file{error, 50};
inline constexpr engine_state correction_has_failed{warning, 56};
inline constexpr engine_state origin_without_size{info, 57};
inline constexpr engine_state no_size_refused{warning, 63};
inline constexpr engine_state single_source{info, 66}; // with its URL
inline constexpr engine_state write_failed{info, 68};
inline constexpr engine_state progress_file_too_new{error, 70};

} // namespace state

template <class... Values>
void report_state(const task_event_channel& channel, engine_state line, const Values&... values) {
    channel.add_message(line.level, line.number, values..., client_identifier());
}

} // namespace ferrant

// The messages of a task to its engine, and of the engine to itself. Those of the files and the pipes go to
// the current run, so that they end with it.
#pragma once

#include <cstdint>
#include <string>

namespace ferrant {

enum task_message : std::uint32_t {
    message_request_cid = 23,
    message_continue = 100, // object: a continue_record, which the engine deletes
    message_start = 101,
    message_stop = 102,
    message_restart = 107, // ignored unless the engine has ended

    // The engine's own.
    message_restore = 0, // sent; opens the files of a continued task
    message_report_end = 7,
    message_wind_down = 11, // closes the pipes of a run that was stopped
};

// What turns a pre-download into a full download.
struct continue_record {
    std::int32_t mode_value = 0;
    std::string file_name; // empty: the file keeps its name
    std::string folder;
    std::string task_text;
};

} // namespace ferrant

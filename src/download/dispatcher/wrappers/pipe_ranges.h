#pragma once

#include "interfaces/dispatcher/data_pipe.h"
#include "plugin_support/ranges/range_queue.h"

namespace wendle {

// What a pipe has said about its work.
struct pipe_ranges {
    // Asks the pipe. If the file's size is known (not 0), open-ended ranges end there. Other ranges are left
    // as they are, and may pass the end of the file.
    static pipe_ranges read_from(IDataPipe& pipe, std::uint64_t file_size);

    plugin_support::range_queue assigned;     // what it is fetching
    plugin_support::range_queue can_download; // what its source can deliver; nothing while it is closed
    std::uint64_t pipe_position = IDataPipe::no_position; // the next byte of an unfinished body
    bool ready = false;                                   // its source serves ranges
    bool partial_source = false;                          // its source has only parts of the file
    bool held = false;                                    // it must not be given work at present
};

// Makes an open-ended last range end with the file, if the size is known (not 0) and the range begins before.
void end_at_file_size(plugin_support::range_queue& ranges, std::uint64_t file_size);

} // namespace wendle

#pragma once

#include "plugin_support/ranges/range_queue.h"

namespace wendle {

class data_pipe_wrapper;

// Decides which bytes of one task's file each of its pipes fetches. The bridge implements it too, and
// forwards to the active dispatcher: it has every pipe reload its ranges first, never re-enters the
// dispatcher, and keeps it and the task alive until the call returns.
class dispatcher {
public:
    virtual ~dispatcher() = default;

    // Runs a pass in which every pipe that is fetching any of `ranges` counts as idle.
    virtual void dispatch_ranges(const plugin_support::range_queue& ranges) = 0;
    virtual void dispatch_pass() { dispatch_ranges({}); }
    // Called when a pipe asks for work.
    virtual void on_read_finished(data_pipe_wrapper&) { dispatch_pass(); }

    // Says which byte of the file is being played.
    virtual void set_play_position(std::uint64_t) {}
};

} // namespace wendle

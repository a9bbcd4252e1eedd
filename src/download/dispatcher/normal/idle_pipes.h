#pragma once

#include "download/dispatcher/normal/segment_map.h"

namespace wendle {

// Calls `find_work` for each pipe in order, and removes those for which it returns true.
template <class Function>
void sweep(pipe_list& idle, Function find_work) {
    pipe_list left;
    for (const pipe_snapshot* pipe : idle)
        if (!find_work(pipe)) left.push_back(pipe);
    idle = std::move(left);
}

// Adds those of the pipes that have lost all their work.
inline void add_displaced(const segment_map& map, pipe_list& idle, const pipe_list& displaced) {
    for (const pipe_snapshot* pipe : displaced)
        if (pipe->can_take_work() && !map.lists(pipe) && std::ranges::find(idle, pipe) == idle.end())
            idle.push_back(pipe);
}

} // namespace wendle

// How a task answers its origin's pipes, and a sub-task its own, alike.
#pragma once

#include "download/tasks/engine/speed_limit_adapter.h"
#include "download/tasks/records/connect_info.h"
#include "interfaces/cache/data_output.h"

#include <cstdint>

namespace ferrant {

class server_pipe;

// What a pipe uses of its owner. Both pointers may be null: without an output no pipe opens.
struct pipe_supplies {
    task_event_channel& channel;
    speed_limit_adapter* limiter;
    IDataOutput* output;
};

// Answers the messages of pipe_messages.h that have an out-pointer. Ignores all others.
void supply_pipe(std::uint32_t type, std::intptr_t object, const pipe_supplies& supplies);

// Lets a pipe pass on the data of a file whose size has been accepted; 0 if that is unknown.
void let_pipe_read(server_pipe& pipe, std::uint64_t file_size);

} // namespace ferrant

#pragma once

#include "download/pipes/server_res_store.h"
#include "download/tasks/records/task_information.h"

namespace ferrant {

// Tells the hub how fast each server was, unless the task plays or no server has answered for long enough.
void report_res_quality(const task_information& info, const server_res_store& store,
                        std::uint32_t run_milliseconds);

} // namespace ferrant

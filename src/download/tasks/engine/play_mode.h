#pragma once

#include "download/tasks/engine/dispatcher_bridge.h"
#include "download/tasks/engine/engine_owner.h"
#include "download/tasks/records/task_information.h"
#include "download/tasks/records/task_parameters.h"

namespace ferrant {

// Puts the dispatcher in the mode that the task's client has requested, and tells the owner if the task
// thereby starts or ceases to play while it downloads.
void apply_requested_mode(const dispatcher_bridge& dispatcher, task_information& info,
                          task_parameters& parameters, engine_owner& owner);

// Tells the owner of a task that plays that its run has ended. The next run plays if that is still requested.
void end_playing(exit_type type, task_parameters& parameters, engine_owner& owner);

} // namespace ferrant

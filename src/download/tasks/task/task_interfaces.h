#pragma once

#include "interfaces/tasks/p2sp_task.h"
#include "platform/com/com_object.h"

namespace ferrant {

// Returns the interface pointer for an id of IP2spTask to IP2spTask6, ITask or ITask2, or null.
template <class Task>
void* find_task_interface(Task& task, const guid& id) {
    if (id == ITask::iid || id == ITask2::iid) return static_cast<ITask2*>(&task);
    return platform::find_interface<IP2spTask6, IP2spTask5, IP2spTask4, IP2spTask3, IP2spTask2, IP2spTask>(
        task, id);
}

} // namespace ferrant

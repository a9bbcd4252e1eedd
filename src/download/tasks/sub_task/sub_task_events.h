#pragma once

#include "interfaces/tasks/sub_task.h"
#include "plugin_support/com/events_raiser.h"

namespace ferrant {

// The sinks of a P2SP sub-task. A sink may stop or release the sub-task, so whoever is called by the frame
// and raises an event holds it until he returns.
class sub_task_events final : public plugin_support::CEventsRaiser<IP2spSubTaskEvents> {
public:
    explicit sub_task_events(IUnknown& sub_task) : sub_task_(sub_task) {}

    using CEventsRaiser::raise;
    com_ptr<IUnknown> hold() const { return &sub_task_; }

private:
    IUnknown& sub_task_;
};

} // namespace ferrant

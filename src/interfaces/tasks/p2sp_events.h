#pragma once

#include "interfaces/com/unknown.h"

struct IP2spTask;

// How the run of a task has ended.
enum exit_type : std::int32_t { EXIT_STOPPED = 10, EXIT_COMPLETED = 11, EXIT_FAILED = 12 };

// Receives the start and the end of every run of a task, on the frame thread. Results are ignored. A sink may
// call the task, and release it.
struct IP2spEvents : IUnknown {
    static constexpr guid iid = "{07AA57A1-3860-4661-AC59-8E7C02B0B1C4}"_guid;

    virtual HRESULT OnTaskStarted(IP2spTask* task) = 0;
    // `type` is an exit_type.
    virtual HRESULT OnTaskEvent(IP2spTask* task, std::int32_t type) = 0;
};

// Names the one receiver of a task's starts and ends. The task holds a reference to it only while a run is
// requested or under way.
struct IP2spEventsHolder : IUnknown {
    static constexpr guid iid = "{44D77C7D-4FC3-4133-988B-4C5685B0E855}"_guid;

    virtual HRESULT SetEventsHolder(IP2spEvents* holder) = 0;
    virtual HRESULT ClearEventsHolder(IP2spEvents* holder) = 0;
};

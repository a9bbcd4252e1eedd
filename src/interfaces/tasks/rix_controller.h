#pragma once

#include "interfaces/com/unknown.h"

struct IP2spTask;

inline constexpr guid SID_RixController = "{D0000987-7466-48E6-9C13-346717CFA622}"_guid;

// An optional service that steers the tasks whose files are played while they are downloaded. It is called on
// the frame thread.
struct IRixController : IUnknown {
    static constexpr guid iid = SID_RixController;

    virtual HRESULT Reserved3() = 0;
    // `control` is the IRixControl of the task's dispatcher.
    virtual HRESULT OnPlayStarted(IP2spTask* task, IUnknown* control) = 0;
    // `reason` is 0 for a change of mode, 1 completed, 2 failed and 3 stopped.
    virtual HRESULT OnPlayEnded(IP2spTask* task, std::int32_t reason) = 0;
};

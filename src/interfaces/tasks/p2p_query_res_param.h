#pragma once

#include "interfaces/dispatcher/ranges_setter.h"

// What a search for peers needs of a task. Any thread may call.
struct IP2pQueryResParam : IUnknown {
    static constexpr guid iid = "{44B7F59C-2E50-4115-87EE-CBDFDBE44426}"_guid;

    virtual HRESULT GetDownloadedRanges(IRangesSetter* setter) = 0;
    // Adds to the task's connection count, up to its budget.
    virtual HRESULT AddConnectionCount(std::uint32_t count) = 0;
};

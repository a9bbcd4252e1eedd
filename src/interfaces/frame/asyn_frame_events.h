#pragma once

#include "interfaces/com/unknown.h"

// Called on the frame thread before its loop starts and after the loop has ended.
struct IAsynFrameEvents : IUnknown {
    static constexpr guid iid = "{0A75E6C8-2A3E-48D5-86BB-514823D80E89}"_guid;

    virtual HRESULT OnFrameStart() = 0;
    virtual HRESULT OnFrameStop() = 0;
};

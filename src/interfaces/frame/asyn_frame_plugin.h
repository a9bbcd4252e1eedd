#pragma once

#include "interfaces/com/unknown.h"

struct ISetting;
struct IStatDat;

// Starts and stops a frame without a host.
struct IAsynFramePlugin : IUnknown {
    static constexpr guid iid = "{F6DB06C7-9B10-417D-A1EA-F226AFA2254F}"_guid;

    virtual HRESULT Init(bool run_in_ui_thread, ISetting* settings, IStatDat* statistics,
                         std::intptr_t reserved) = 0;
    virtual HRESULT Uninit() = 0;
};

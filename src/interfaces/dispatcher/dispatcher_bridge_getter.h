#pragma once

#include "interfaces/com/unknown.h"

struct IDispatcherBridge;

struct IDispatcherBridgeGetter : IUnknown {
    static constexpr guid iid = "{38CB1E61-E631-4333-95BE-B17EBD3273DA}"_guid;

    // Stores the task's dispatcher. Returns E_FAIL while the task does not run.
    virtual HRESULT GetDispatcherBridge(IDispatcherBridge** bridge) = 0;
};

#pragma once

#include "interfaces/com/unknown.h"

struct IAsynIoOperation;

// Receives an operation's completion, on the frame thread.
struct IAsynIoOperationEvents : IUnknown {
    static constexpr guid iid = "{A13FF036-B25B-4796-A21B-58ACAA42070E}"_guid;

    virtual HRESULT OnIoComplete(IAsynIoOperation* operation) = 0;
};

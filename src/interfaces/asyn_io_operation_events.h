#pragma once

#include "interfaces/unknown.h"

struct IAsynIoOperation;

// Called on the frame thread when a request has ended.
struct IAsynIoOperationEvents : IUnknown {
    static constexpr guid iid = "{A13FF036-B25B-4796-A21B-58ACAA42070E}"_guid;

    virtual HRESULT OnIoComplete(IAsynIoOperation* operation) = 0;
};

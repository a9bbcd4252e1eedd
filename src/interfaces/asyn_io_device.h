#pragma once

#include "interfaces/unknown.h"

struct IAsynIoOperation;

// What every device offers. A call that the state of the device or the operation does not allow fails at
// once. Everything else ends through the operation, also when the request cannot be started.
struct IAsynIoDevice : IUnknown {
    static constexpr guid iid = "{EC5D0247-5709-4F6E-9644-3C40C3429733}"_guid;

    virtual HRESULT Read(IAsynIoOperation* operation) = 0;
    virtual HRESULT Write(IAsynIoOperation* operation) = 0;
    virtual HRESULT ReadComplete(IAsynIoOperation* operation) = 0; // until the whole window is filled
    virtual HRESULT WriteComplete(IAsynIoOperation* operation) = 0;
    // Nobody hears any more of what ReadComplete and WriteComplete have started; other requests are aborted.
    virtual HRESULT Close() = 0;
};

#pragma once

#include "interfaces/com/unknown.h"

struct IAsynIoOperation;

// The base interface of all I/O devices. A call that is invalid in the current state of the device or the
// operation returns an error at once. Every other result is reported by completing the operation, even if the
// request cannot be started.
struct IAsynIoDevice : IUnknown {
    static constexpr guid iid = "{EC5D0247-5709-4F6E-9644-3C40C3429733}"_guid;

    // Each starts one transfer on the operation's buffer range, and may complete with fewer bytes.
    virtual HRESULT Read(IAsynIoOperation* operation) = 0;
    virtual HRESULT Write(IAsynIoOperation* operation) = 0;
    // Each repeats Read or Write until the whole buffer range is transferred, and completes once.
    virtual HRESULT ReadComplete(IAsynIoOperation* operation) = 0;
    virtual HRESULT WriteComplete(IAsynIoOperation* operation) = 0;
    // Closes the device. Pending ReadComplete and WriteComplete operations are detached and never reported;
    // other pending requests are aborted.
    virtual HRESULT Close() = 0;
};

#pragma once

#include "interfaces/download_lib.h"

// What the host expects of a service that limits uploads, registered under the id of this interface. It calls
// nothing but SetLimit.
struct IUploadSpeedLimit : IUnknown {
    static constexpr guid iid = SID_UploadSpeedLimit;

    virtual HRESULT Reserved3() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT SetLimit(std::uint32_t one, std::uint32_t bytes_per_second) = 0; // the first is always 1
};

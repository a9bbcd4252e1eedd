#pragma once

#include "interfaces/host/download_lib.h"

// The upload limiter that the host looks up under this IID. The host calls only SetLimit.
struct IUploadSpeedLimit : IUnknown {
    static constexpr guid iid = SID_UploadSpeedLimit;

    virtual HRESULT Reserved3() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT SetLimit(std::uint32_t one, std::uint32_t bytes_per_second) = 0; // `one` is always 1
};

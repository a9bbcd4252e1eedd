#pragma once

#include "interfaces/host/download_lib.h"
#include "interfaces/host/setting.h"

namespace pindrel {

// A user's speed limit in bytes per second: a setting of this run, enforced by the service registered under
// `service`.
struct user_limit {
    guid service;
    const char* key;

    void store(ISetting& settings, std::uint32_t limit) const;
    void apply(IUnknown& limiter, std::uint32_t limit) const;

    // Applies the stored limit to the limiter. If none is stored, the limiter keeps its own.
    void apply_stored(ISetting& settings, IUnknown& limiter) const;
};

inline constexpr user_limit download_limit{SID_DownloadSpeedLimit, "user_download_speed_limit"};
inline constexpr user_limit upload_limit{SID_UploadSpeedLimit, "user_upload_speed_limit"};

} // namespace pindrel

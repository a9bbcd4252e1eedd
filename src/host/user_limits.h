#pragma once

#include "interfaces/download_lib.h"
#include "interfaces/setting.h"

namespace pindrel {

// A speed limit that the user sets, in bytes per second: a setting of this run, which the service registered
// under `service` obeys.
struct user_limit {
    guid service;
    const char* key;

    void store(ISetting& settings, std::uint32_t limit) const;
    void apply(IUnknown& limiter, std::uint32_t limit) const;

    // Has a limiter obey what is stored; without that, it keeps its own limit.
    void apply_stored(ISetting& settings, IUnknown& limiter) const;
};

inline constexpr user_limit download_limit{SID_DownloadSpeedLimit, "user_download_speed_limit"};
inline constexpr user_limit upload_limit{SID_UploadSpeedLimit, "user_upload_speed_limit"};

} // namespace pindrel

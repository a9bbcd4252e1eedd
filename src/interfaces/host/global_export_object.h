#pragma once

#include "interfaces/com/unknown.h"

// Sets the user's speed limits, in bytes per second. Thread-safe.
struct IGlobalExportObject : IUnknown {
    static constexpr guid iid = "{A4394E62-2B48-4DBC-B33F-7C5F15852682}"_guid;

    virtual HRESULT SetDownloadSpeedLimit(std::uint32_t limit) = 0;
    virtual HRESULT ClearDownloadSpeedLimit() = 0;
    virtual HRESULT SetUploadSpeedLimit(std::uint32_t ignored, std::uint32_t limit) = 0;
    virtual HRESULT CallBackAgent(std::int32_t value) = 0; // calls IBackAgent::Reserved12
};

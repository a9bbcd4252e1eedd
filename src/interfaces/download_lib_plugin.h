#pragma once

#include "interfaces/unknown.h"

struct IDownloadLib;

// What the host sees of a plug-in. Load and Unload run on the frame thread. While a plug-in unloads, nothing
// is delivered there and no other one is loaded: it can wait for its own threads, but not for a callback.
struct IDownloadLibPlugin : IUnknown {
    static constexpr guid iid = "{D2D3CA33-E582-49E9-83D8-A7CBAC3BB187}"_guid;

    virtual HRESULT GetPluginFlags(std::uint32_t* flags) = 0; // always 0; the host does not ask
    virtual HRESULT Load(IDownloadLib* host) = 0;
    virtual HRESULT Unload() = 0;
    virtual HRESULT CanStayResident() = 0; // always 1; the host does not ask
};

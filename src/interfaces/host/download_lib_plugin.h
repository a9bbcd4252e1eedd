#pragma once

#include "interfaces/com/unknown.h"

struct IDownloadLib;

// The interface through which the host loads and unloads a plug-in, on the frame thread. During Unload the
// frame delivers nothing and no other plug-in is loaded: a plug-in may join its own threads, but must not
// wait for a callback.
struct IDownloadLibPlugin : IUnknown {
    static constexpr guid iid = "{D2D3CA33-E582-49E9-83D8-A7CBAC3BB187}"_guid;

    virtual HRESULT GetPluginFlags(std::uint32_t* flags) = 0; // always 0; not called by the host
    virtual HRESULT Load(IDownloadLib* host) = 0;
    virtual HRESULT Unload() = 0;
    virtual HRESULT CanStayResident() = 0; // always 1; not called by the host
};

#pragma once

#include "interfaces/host/download_lib_utility.h"

struct ICommandSender;

struct IBackAgentEvents : IUnknown {}; // none is ever raised

// The tracker agent: the client of the engine's servers.
struct IBackAgent : IUnknown {
    static constexpr guid iid = "{56859D2F-D56B-439A-BD79-6211C333D05B}"_guid;

    virtual HRESULT Advise(IBackAgentEvents* sink) = 0;
    virtual HRESULT Unadvise(IBackAgentEvents* sink) = 0;
    virtual HRESULT SetProxy(const proxy_record* proxy) = 0;
    virtual HRESULT GetVersion(std::uint32_t* version) = 0;
    virtual HRESULT GetCommandVersion(std::uint32_t* version) = 0;
    // Creates a command sender for one server, not yet open. `type` is 0, 2, 4 or 5.
    virtual HRESULT CreateCommandSender(std::int32_t type, std::uint32_t host_length, const char* host,
                                        std::uint32_t port, ICommandSender** sender) = 0;
    virtual HRESULT GetStatisticsSender(ICommandSender** sender) = 0;
    virtual HRESULT Reserved10(std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t) = 0; // E_NOTIMPL
    // Returns 1 if the extension is in the list, which is in lower case, and 0 otherwise.
    virtual HRESULT IsListedExtension(std::uint32_t length, const char* extension) = 0;
    virtual HRESULT Reserved12(std::int32_t value) = 0; // E_NOTIMPL; IGlobalExportObject calls it
    virtual HRESULT Reserved13() = 0;                   // E_NOTIMPL
};

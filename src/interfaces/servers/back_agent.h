#pragma once

#include "interfaces/com/unknown.h"
#include "interfaces/frame/proxy_record.h"

struct ICommandSender;

struct IBackAgentEvents : IUnknown {}; // none is ever raised

// The tracker agent: the client of the engine's servers.
struct IBackAgent : IUnknown {
    static constexpr guid iid = "{56859D2F-D56B-439A-BD79-6211C333D05B}"_guid;

    // The commands that a sender takes, and how they travel.
    enum sender_kind : std::int32_t {
        whole_packets = 0,  // ICommand, over TCP
        tracker = 2,        // ISTrackerCommand, over TCP
        seed = 4,           // IPSeedCommand, over TCP
        seed_datagrams = 5, // IPSeedCommand, over UDP
    };

    virtual HRESULT Advise(IBackAgentEvents* sink) = 0;
    virtual HRESULT Unadvise(IBackAgentEvents* sink) = 0;
    // Sets the proxy of all senders, from their next command on. Datagrams use none. Ignores an invalid one.
    virtual HRESULT SetProxy(const proxy_record* proxy) = 0;
    virtual HRESULT GetVersion(std::uint32_t* version) = 0;
    virtual HRESULT GetCommandVersion(std::uint32_t* version) = 0;
    // Creates a sender for one server, which the caller must open. `kind` is a sender_kind.
    virtual HRESULT CreateCommandSender(std::int32_t kind, std::uint32_t host_length, const char* host,
                                        std::uint32_t port, ICommandSender** sender) = 0;
    // Returns the open sender of tracker commands to the statistics server, which all callers share.
    virtual HRESULT GetStatisticsSender(ICommandSender** sender) = 0;
    virtual HRESULT Reserved10(std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t) = 0; // E_NOTIMPL
    // Returns 1 for the extension, in lower case, of a usual kind of media file, archive or program, else 0.
    virtual HRESULT IsListedExtension(std::uint32_t length, const char* extension) = 0;
    virtual HRESULT Reserved12(std::int32_t value) = 0; // E_NOTIMPL; IGlobalExportObject calls it
    virtual HRESULT Reserved13() = 0;                   // E_NOTIMPL
};

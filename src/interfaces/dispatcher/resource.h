#pragma once

#include "interfaces/com/string_setter.h"

struct IDataPipe;

// Kinds of server resources, and where those of peers begin. Only the last two are of other networks.
enum resource_kind : std::int32_t {
    kind_ftp = 0,
    kind_http = 1,
    kind_https = 4,
    kind_ftps = 5,
    first_peer_kind = 100, // servers of a CDN
    first_plain_peer_kind = 200,
    first_bt_peer_kind = 300,
    first_emule_peer_kind = 400,
};

// What a hub or a client says of a server. Only the first and the fourth value have an effect.
struct resource_values {
    std::int32_t speed_hint = -1; // bytes per second, or -1
    std::int32_t second = 0;
    std::int32_t third = 0;
    std::int32_t retry_interval = -1; // ms, or -1
    std::int32_t fifth = 0;
    std::int32_t sixth = 0;
};

// One source of a download. The questions return S_OK for yes and S_FALSE for no. Call it on the frame
// thread.
struct IResource : IUnknown {
    static constexpr guid iid = "{26D5D7B8-A363-423F-A488-B0FC3ED17781}"_guid;
    static constexpr std::int32_t no_hint = -1;

    // Creates a pipe that is not open yet.
    virtual HRESULT CreatePipe(IDataPipe** pipe) = 0;
    // Closes one of its pipes and forgets it.
    virtual HRESULT ClosePipe(IDataPipe* pipe) = 0;
    // Stores how many pipes it allows at present; 0 once it has failed.
    virtual HRESULT GetAllowedPipes(std::int32_t* count) = 0;
    virtual HRESULT GetKind(std::int32_t* kind) = 0;
    virtual HRESULT GetNatRelation(std::int32_t* relation) = 0; // 1: a peer behind the same NAT
    virtual HRESULT GetHostName(IStringSetter* host) = 0;
    // Passes the text that identifies it: its own URL without user information, also after redirects.
    virtual HRESULT GetUrl(IStringSetter* url) = 0;
    virtual HRESULT IsOrigin() = 0;
    virtual HRESULT IsPeer() = 0;
    virtual HRESULT GetSpeedHint(std::int32_t* bytes_per_second) = 0; // or no_hint
    // Counts one more block that it delivered wrongly, and returns the new count.
    virtual std::uint32_t AddErrorBlock() = 0;
    virtual HRESULT GetRetryInterval(std::int32_t* milliseconds) = 0; // or no_hint
    // May leave the value as it is.
    virtual HRESULT GetUsableScore(std::int32_t* score) = 0;
    // Makes it failed.
    virtual HRESULT Abandon() = 0;
    virtual HRESULT IsFailed() = 0;
    // Returns 1 (not an HRESULT) if pipes may be opened now, else 0.
    virtual std::int32_t IsReady() = 0;
    // The hub's flags are the level and the use priority of IResource2.
    virtual HRESULT SetFirstHubFlag(std::uint8_t level) = 0;
    virtual HRESULT GetReceivedBytes(std::uint64_t* bytes) = 0;
    virtual HRESULT SetSecondHubFlag(std::uint8_t use_priority) = 0;
};

// A resource that may say how much it should be used.
struct IResource2 : IResource {
    static constexpr guid iid = "{48E1AE65-DE51-4627-A9C0-2B2CB3E88E18}"_guid;
    static constexpr std::uint8_t not_set = 255;

    virtual HRESULT GetLevel(std::uint8_t* level) = 0;
    virtual HRESULT SetLevel(std::uint8_t level) = 0;
    virtual HRESULT GetUsePriority(std::uint8_t* priority) = 0;
    virtual HRESULT SetUsePriority(std::uint8_t priority) = 0;
};

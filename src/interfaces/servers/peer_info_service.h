#pragma once

#include "interfaces/com/string_setter.h"

// Describes this installation as a peer. Optional: every library works without this service.
struct peer_info_service : IUnknown {
    static constexpr guid iid = "{040E0FB3-FC0C-4D26-B1E1-D3136E1EAD23}"_guid;

    virtual HRESULT Reserved3() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT Reserved5() = 0;
    virtual HRESULT GetInternalIp(std::uint32_t* address) = 0;
    virtual HRESULT Reserved7() = 0;
    virtual HRESULT Reserved8() = 0;
    virtual HRESULT GetNetworkType(std::uint32_t* type) = 0;
    virtual HRESULT Reserved10() = 0;
    virtual HRESULT GetPeerId(IStringSetter* id) = 0;
    virtual HRESULT GetPeerFlag(std::uint32_t* flag) = 0;
};

#pragma once

#include "interfaces/com/unknown.h"

// A rate limit in bytes per second, shared by any number of transfers. Limits form a tree: a request is
// passed to the parent first.
struct ISpeedLimit : IUnknown {
    static constexpr guid iid = "{6A420A5D-1198-44FC-ACFF-7BEC934FE7D5}"_guid;
    static constexpr std::uint32_t unlimited = 0xFFFFFFFF;

    virtual HRESULT SetLimit(std::uint32_t limit) = 0;
    virtual HRESULT GetLimit(std::uint32_t* limit) = 0;
    // Grants as many of the wanted bytes as may be transferred now. If that is 0, `wait` is the number of
    // milliseconds to wait before retrying.
    virtual HRESULT Request(std::uint32_t wanted, std::uint32_t* granted, std::uint32_t* wait) = 0;
    // Records transferred bytes, from which GetSpeed is computed.
    virtual HRESULT AddBytes(std::uint32_t bytes) = 0;
    virtual HRESULT GetSpeed(std::uint32_t* speed) = 0;
    virtual HRESULT SetParent(ISpeedLimit* parent) = 0;
    virtual HRESULT GetParent(ISpeedLimit** parent) = 0;
};

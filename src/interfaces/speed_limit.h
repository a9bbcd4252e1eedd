#pragma once

#include "interfaces/unknown.h"

// A byte budget that any number of transfers share, in bytes per second. Limits form a tree: what is asked of
// one is asked of its parents first.
struct ISpeedLimit : IUnknown {
    static constexpr guid iid = "{6A420A5D-1198-44FC-ACFF-7BEC934FE7D5}"_guid;
    static constexpr std::uint32_t unlimited = 0xFFFFFFFF;

    virtual HRESULT SetLimit(std::uint32_t limit) = 0;
    virtual HRESULT GetLimit(std::uint32_t* limit) = 0;
    // Grants as many bytes as may be moved now. When there are none, `wait` is how many milliseconds to wait
    // before asking again.
    virtual HRESULT Request(std::uint32_t wanted, std::uint32_t* granted, std::uint32_t* wait) = 0;
    virtual HRESULT AddBytes(std::uint32_t bytes) = 0; // that were moved; the speed is made of them
    virtual HRESULT GetSpeed(std::uint32_t* speed) = 0;
    virtual HRESULT SetParent(ISpeedLimit* parent) = 0;
    virtual HRESULT GetParent(ISpeedLimit** parent) = 0;
};

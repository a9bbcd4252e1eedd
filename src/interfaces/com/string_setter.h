#pragma once

#include "interfaces/com/unknown.h"

// Receives a string result. The caller owns the setter, and the callee uses it only during the call.
struct IStringSetter : IUnknown {
    static constexpr guid iid = "{83A323B1-3B99-496F-91BE-5786FC213443}"_guid;

    virtual HRESULT Set(std::uint32_t length, const char* data) = 0;
};

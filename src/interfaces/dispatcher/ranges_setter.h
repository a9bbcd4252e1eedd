#pragma once

#include "interfaces/com/unknown.h"

namespace plugin_support {
class range; // 16 bytes, the same in every library
}

// A list of byte ranges that the caller owns. `items` is null if the list is empty.
struct tagRANGE_ARRAY {
    std::uint32_t count = 0;
    const plugin_support::range* items = nullptr;
};

// Receives a list of byte ranges, as IStringSetter receives a string. The ranges are sorted and neither
// overlap nor touch.
struct IRangesSetter : IUnknown {
    static constexpr guid iid = "{36DC7768-7952-42DA-A1BC-EC449880B532}"_guid;

    virtual HRESULT SetRanges(std::uint32_t count, const plugin_support::range* ranges) = 0;
};

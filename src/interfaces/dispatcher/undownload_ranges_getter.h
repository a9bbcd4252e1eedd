#pragma once

#include "interfaces/dispatcher/ranges_setter.h"

// Tells the range dispatcher which bytes of a download are still missing. Call it on the frame thread.
struct IUndownloadRangesGetter : IUnknown {
    static constexpr guid iid = "{AFB5020F-92F5-40E9-A323-6B22844EF0E8}"_guid;

    // Passes the missing ranges and stores the file size. While the size is unknown, that is 0 and the one
    // range is open-ended.
    virtual HRESULT GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* file_size) = 0;
};

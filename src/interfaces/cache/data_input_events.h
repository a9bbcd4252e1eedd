#pragma once

#include "interfaces/dispatcher/ranges_setter.h"

// Receives the notices of an IDataInput, on the frame thread. It has no id of its own.
struct IDataInputEvents : IUnknown {
    // The codes of OnRangeResult. Any other is an error of the disk cache.
    static constexpr std::int32_t readable = 0;
    static constexpr std::int32_t discarded = -1;

    // Reports that a range can be read now, was discarded, or failed. A failure of the whole file comes with
    // the range from 0 to the file size.
    virtual HRESULT OnRangeResult(std::int32_t code, std::uint64_t position, std::uint64_t length) = 0;
    // Reports the new set of readable ranges and the part of it that changed.
    virtual HRESULT OnRangesChanged(tagRANGE_ARRAY all, tagRANGE_ARRAY changed) = 0;
};

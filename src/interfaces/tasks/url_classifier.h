#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/tasks/rix_controller.h"

// An optional service that knows media URLs whose files begin in the middle of another. The controller of
// played tasks provides it too.
struct IUrlClassifier : IUnknown {
    static constexpr guid iid = "{5B9E7D13-C4A2-4F08-9D61-0E83F7A52C6B}"_guid;

    // Stores 1 if it knows the URL, and 0 if not.
    virtual HRESULT Classify(tagSTRING url, std::int32_t* verdict) = 0;
    // Stores where a file of `size` bytes begins in one of `reference_size` bytes, and how many bytes it has
    // besides.
    virtual HRESULT GetMediaOffsets(tagSTRING url, tagSTRING referrer, std::uint64_t size,
                                    std::uint64_t reference_size, std::uint64_t* extra,
                                    std::uint64_t* start) = 0;
};

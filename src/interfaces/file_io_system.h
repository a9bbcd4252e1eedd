#pragma once

#include "interfaces/ranges_setter.h"
#include "interfaces/tag_string.h"

struct IFileIoSystemEvents;

// The disk cache. It keeps a unit for each open file, known by its id.
struct IFileIoSystem : IUnknown {
    static constexpr guid iid = "{82B08F8B-1ECC-4240-8A33-D2E19E51C135}"_guid;

    // The ranges are those that the file holds already.
    virtual HRESULT OpenUnit(IFileIoSystemEvents* sink, std::uint64_t file_size, tagSTRING path,
                             tagRANGE_ARRAY valid, std::int32_t keep_open, std::int32_t read_only,
                             std::uint32_t* unit) = 0;
    virtual HRESULT OpenEmptyUnit(IFileIoSystemEvents* sink, std::uint64_t file_size,
                                  std::uint32_t* unit) = 0; // for a file that is not there yet
};

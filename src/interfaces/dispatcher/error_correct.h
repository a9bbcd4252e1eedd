#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/dispatcher/ranges_setter.h"

struct IDataPipe;

// Receives what one source has delivered of a block under correction.
struct ICorrectProcessInfoSetter : IUnknown {
    static constexpr guid iid = "{0E6D4A19-73C8-4B52-9F0A-6B2D5E8C17A4}"_guid;

    virtual HRESULT AddInfo(tagSTRING url, std::uint32_t count, const plugin_support::range* ranges) = 0;
};

// Tells the range dispatcher which blocks must be fetched again, and from whom. Call it on the frame thread.
struct IErrorCorrect : IUnknown {
    static constexpr guid iid = "{5C3695B2-7050-4CD4-BB1D-47092A7F71EA}"_guid;

    // Passes the blocks under correction, not merged.
    virtual HRESULT GetCorrectingRanges(IRangesSetter* setter) = 0;
    // Stores 1 if the pipe may fetch the block again. Otherwise stores 0 and returns S_FALSE.
    virtual HRESULT CheckCorrectPipe(std::uint64_t position, std::uint64_t length, IDataPipe* pipe,
                                     std::int32_t* allowed) = 0;
    // Calls the setter once for each source that has delivered bytes of the block.
    virtual HRESULT GetCorrectProcessInfo(std::uint64_t position, std::uint64_t length,
                                          ICorrectProcessInfoSetter* setter) = 0;
};

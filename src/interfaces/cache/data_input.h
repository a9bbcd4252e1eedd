#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/dispatcher/ranges_setter.h"

struct IDataInputEvents;

// Reads one file through the disk cache: a finished one, or a download's while it grows. Call it on the frame
// thread.
struct IDataInput : IUnknown {
    static constexpr guid iid = "{1F0F5060-4E3F-4864-879E-FFD87986EAA7}"_guid;

    // Adds a sink, which must be removed before it is destroyed.
    virtual HRESULT Advise(IDataInputEvents* sink) = 0;
    virtual HRESULT Unadvise(IDataInputEvents* sink) = 0;
    // Stores 1: a reader has nothing to wait for.
    virtual HRESULT IsReady(std::uint32_t* ready) = 0;
    // Passes the readable ranges to the setter.
    virtual HRESULT GetRanges(IRangesSetter* setter) = 0;
    virtual HRESULT GetFileSize(std::uint64_t* size) = 0;
    // Reads as IFileIoSystem::ReadData does. `bytes` is the number of bytes copied, 0 when OnRangeResult will
    // follow, or IFileIoSystem::not_valid when the range is not readable.
    virtual HRESULT Read(std::uint64_t position, void* buffer, std::uint32_t length, std::int32_t speed,
                         std::uint32_t* bytes) = 0;
    // Fetches the range into the cache ahead of a Read.
    virtual HRESULT PreRead(std::uint64_t position, std::uint64_t length) = 0;
    virtual HRESULT GetPath(IStringSetter* path) = 0;
};

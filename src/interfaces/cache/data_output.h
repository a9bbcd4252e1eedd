#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/com/tag_string.h"

struct IDataOutputEvents;

// Takes the bytes that a download's pipes receive. Call it on the frame thread.
struct IDataOutput : IUnknown {
    static constexpr guid iid = "{CA511127-C81F-40D9-AD3C-5E543766669E}"_guid;

    // Registers a blocked writer for one call of OnWritable. It is not referenced, and may register again
    // from inside that call.
    virtual HRESULT Advise(IDataOutputEvents* sink) = 0;
    virtual HRESULT Unadvise(IDataOutputEvents* sink) = 0;
    // Copies bytes of the file that came from the source at `url`. It takes them also while it is blocked.
    virtual HRESULT Write(std::uint64_t position, std::uint64_t length, const void* data, tagSTRING url) = 0;
    // Returns 1 (not an HRESULT) while writers should stop and wait with Advise, else 0.
    virtual std::int32_t IsBlocked() = 0;
    // Passes the path that the finished file is to have.
    virtual HRESULT GetPath(IStringSetter* path) = 0;
};

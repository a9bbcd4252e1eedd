#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

// Receives a list of strings, as IStringSetter receives one.
struct IStringArraySetter : IUnknown {
    static constexpr guid iid = "{93526DD3-B4DB-4B1B-AAF9-41028E847426}"_guid;

    virtual HRESULT Set(tagSTRING_ARRAY texts) = 0;
};

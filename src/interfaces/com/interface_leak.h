#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/com/tag_string.h"

// Reports the interfaces that a library has not released. Leaks are not tracked, so both reports are empty.
struct IInterfaceLeak : IUnknown {
    static constexpr guid iid = "{336AD0BF-5E59-46F1-B4AD-769E99402EA0}"_guid;

    virtual HRESULT GetModuleLeaks(tagSTRING module, IStringSetter* leaks) = 0;
    virtual HRESULT GetAllLeaks(IStringSetter* leaks) = 0;
};

#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

// What a component offers to a debug console. Each method returns its text through the setter.
struct IDebugConsoleObject : IUnknown {
    static constexpr guid iid = "{52EBF4BD-B9C3-4826-807A-620E5325C654}"_guid;

    virtual HRESULT GetStatus(IStringSetter* result) = 0;
    virtual HRESULT RunCommand(tagSTRING_ARRAY words, IStringSetter* result) = 0;
    virtual HRESULT GetHelp(IStringSetter* result) = 0;
    virtual HRESULT Query(tagSTRING question, IStringSetter* result) = 0;
};

#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

// Called on the frame thread when a value of section "env" has changed.
struct ISettingEvents : IUnknown {
    static constexpr guid iid = "{5A192880-F1E6-4F9C-A3AB-1EBAC221895F}"_guid;

    virtual HRESULT OnInt64Changed(tagSTRING section, tagSTRING key, std::int64_t before,
                                   std::int64_t now) = 0;
    virtual HRESULT OnIntChanged(tagSTRING section, tagSTRING key, std::int32_t before, std::int32_t now) = 0;
    virtual HRESULT OnStringChanged(tagSTRING section, tagSTRING key, tagSTRING before, tagSTRING now) = 0;
};

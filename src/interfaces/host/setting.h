#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/com/tag_string.h"

struct ISettingEvents;

// Stores values by section and key. For a missing value a getter returns E_FAIL and leaves the out argument
// unchanged.
struct ISettingRoot : IUnknown {
    virtual HRESULT SetInt64(tagSTRING section, tagSTRING key, std::int64_t value) = 0;
    virtual HRESULT GetInt64(tagSTRING section, tagSTRING key, std::int64_t* value) = 0;
    virtual HRESULT SetInt(tagSTRING section, tagSTRING key, std::int32_t value) = 0;
    virtual HRESULT GetInt(tagSTRING section, tagSTRING key, std::int32_t* value) = 0;
    virtual HRESULT SetString(tagSTRING section, tagSTRING key, tagSTRING value) = 0;
    virtual HRESULT GetString(tagSTRING section, tagSTRING key, IStringSetter* value) = 0;
};

// The settings of this run. GetInt is for boolean settings and yields 0 or 1; read numbers with GetInt64.
struct ISetting : ISettingRoot {
    static constexpr guid iid = "{30A29138-545F-4CFA-BC75-94352DA5A566}"_guid;

    virtual HRESULT Advise(ISettingEvents* sink) = 0;
    virtual HRESULT Unadvise(ISettingEvents* sink) = 0;
};

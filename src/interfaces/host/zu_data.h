#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/com/tag_string.h"

// A named dictionary of integers, strings and nested dictionaries. Member names are read up to their NUL.
struct IZuData : IUnknown {
    static constexpr guid iid = "{93BAD8F6-48DB-4FC8-8508-6B99CB17A997}"_guid;

    virtual HRESULT SetName(tagSTRING name) = 0;
    virtual HRESULT GetName(IStringSetter* name) = 0;
    virtual HRESULT SetInt64(tagSTRING member, std::int64_t value) = 0;
    virtual HRESULT GetInt64(tagSTRING member, std::int64_t* value) = 0;
    virtual HRESULT SetString(tagSTRING member, tagSTRING value) = 0;
    virtual HRESULT GetString(tagSTRING member, IStringSetter* value) = 0;
    virtual HRESULT SetData(tagSTRING member, IZuData* source) = 0;
    virtual HRESULT GetData(tagSTRING member, IZuData** copy) = 0;
    virtual HRESULT Encode(IStringSetter* bencode) = 0;
    virtual HRESULT Decode(tagSTRING bencode) = 0;
    virtual HRESULT CopyTo(IZuData* target) = 0;
    virtual HRESULT Clear() = 0;
};

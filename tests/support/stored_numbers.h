/*
 * Keeps the numbers in a public map, which a test can fill or inspect directly, and which lives no
 * longer than the object. Both working accessors build their key with name_of; the calls for other
 * types are refused.
 */
#pragma once

#include "interfaces/host/stat_dat.h"
#include "platform/com/com_object.h"

#include <map>
#include <string>

// A persistent store for tests that run without a host. It holds 64-bit numbers by "section/key".
struct stored_numbers final : platform::com_object<IStatDat> {
    HRESULT SetInt64(tagSTRING section, tagSTRING key, std::int64_t value) override {
        return values[name_of(section, key)] = value, S_OK;
    }
    HRESULT GetInt64(tagSTRING section, tagSTRING key, std::int64_t* value) override {
        const auto found = values.find(name_of(section, key));
        // A missing name gives E_FAIL and leaves the output untouched, which distinguishes it from
        // a stored 0.
        return found == values.end() ? E_FAIL : (*value = found->second, S_OK);
    }
    HRESULT SetInt(tagSTRING, tagSTRING, std::int32_t) override { return E_NOTIMPL; }
    HRESULT GetInt(tagSTRING, tagSTRING, std::int32_t*) override { return E_NOTIMPL; }
    HRESULT SetString(tagSTRING, tagSTRING, tagSTRING) override { return E_NOTIMPL; }
    HRESULT GetString(tagSTRING, tagSTRING, IStringSetter*) override { return E_NOTIMPL; }

    // Section "a" and key "b" give "a/b".
    static std::string name_of(tagSTRING section, tagSTRING key) {
        return std::string(section.view()) + '/' + std::string(key.view());
    }
    std::map<std::string, std::int64_t> values;
};

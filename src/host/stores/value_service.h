#pragma once

#include "host/stores/value_store.h"
#include "interfaces/host/setting.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/string_setter.h"

namespace pindrel {

// The base class of the store services: implements their common typed getters and setters.
template <class... Interfaces>
class value_service : public platform::com_object<Interfaces...> {
public:
    HRESULT SetInt64(tagSTRING section, tagSTRING key, std::int64_t value) override {
        return platform::catch_bad_alloc([&] { values().set_int64(section.view(), key.view(), value); });
    }
    HRESULT GetInt64(tagSTRING section, tagSTRING key, std::int64_t* value) override {
        return copy_out(value, [&] { return values().find_int64(section.view(), key.view()); });
    }
    HRESULT SetInt(tagSTRING section, tagSTRING key, std::int32_t value) override {
        return platform::catch_bad_alloc([&] { values().set_int(section.view(), key.view(), value); });
    }
    HRESULT GetInt(tagSTRING section, tagSTRING key, std::int32_t* value) override {
        return copy_out(value, [&] { return values().find_int(section.view(), key.view()); });
    }
    HRESULT SetString(tagSTRING section, tagSTRING key, tagSTRING value) override {
        return platform::catch_bad_alloc(
            [&] { values().set_string(section.view(), key.view(), value.view()); });
    }
    HRESULT GetString(tagSTRING section, tagSTRING key, IStringSetter* value) override {
        std::string text;
        const HRESULT found =
            copy_out(&text, [&] { return values().find_string(section.view(), key.view()); });
        if (succeeded(found)) plugin_support::return_string(text, value);
        return found;
    }

protected:
    virtual value_store& values() = 0;

    template <class T, class Find>
    static HRESULT copy_out(T* out, Find&& find) {
        return platform::catch_bad_alloc([&] {
            auto found = find();
            if (!found) return E_FAIL;
            *out = std::move(*found);
            return S_OK;
        });
    }
};

} // namespace pindrel

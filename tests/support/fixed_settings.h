/*
 * Answers settings queries from a map, and fills a host's settings from the same kind of map. Both
 * sides rely on the form "section/key": the getters join the two parts to look a value up, and
 * store_settings splits the name again. Values stay text until a getter converts them, so one
 * entry can be read as text, as a number or as a flag.
 */
#pragma once

#include "interfaces/host/setting.h"
#include "platform/com/com_object.h"

#include <map>
#include <string>

// Values by "section/key", as text: {{"ssl/min_version", "10"}}.
using setting_values = std::map<std::string, std::string>;

// A read-only settings service, for tests that run without a host.
class fixed_settings final : public platform::com_object<ISetting> {
public:
    explicit fixed_settings(setting_values values) : values_(std::move(values)) {}

    HRESULT GetString(tagSTRING section, tagSTRING key, IStringSetter* value) override {
        const std::string* const text = find(section, key);
        // A missing key gives E_FAIL without a call to the setter; otherwise the setter's own
        // result is passed on.
        return text ? value->Set(static_cast<std::uint32_t>(text->size()), text->c_str()) : E_FAIL;
    }
    HRESULT GetInt64(tagSTRING section, tagSTRING key, std::int64_t* value) override {
        const std::string* const text = find(section, key);
        // The text must start with a number, because stoll throws otherwise. A missing key leaves
        // the output untouched.
        if (text) *value = std::stoll(*text);
        return text ? S_OK : E_FAIL;
    }
    HRESULT GetInt(tagSTRING section, tagSTRING key, std::int32_t* value) override {
        const std::string* const text = find(section, key);
        // Reduces the number to 0 or 1: "10" reads as 1 here, but as 10 through GetInt64.
        if (text) *value = std::stoll(*text) != 0;
        return text ? S_OK : E_FAIL;
    }

    HRESULT SetString(tagSTRING, tagSTRING, tagSTRING) override { return E_NOTIMPL; }
    HRESULT SetInt64(tagSTRING, tagSTRING, std::int64_t) override { return E_NOTIMPL; }
    HRESULT SetInt(tagSTRING, tagSTRING, std::int32_t) override { return E_NOTIMPL; }
    HRESULT Advise(ISettingEvents*) override { return E_NOTIMPL; }
    HRESULT Unadvise(ISettingEvents*) override { return E_NOTIMPL; }

private:
    const std::string* find(tagSTRING section, tagSTRING key) const {
        const auto found = values_.find(std::string(section.view()).append("/").append(key.view()));
        return found == values_.end() ? nullptr : &found->second;
    }

    const setting_values values_;
};

inline com_ptr<ISetting> make_settings(setting_values values) {
    return platform::make_object<fixed_settings>(std::move(values));
}

// Stores the values in the settings of a host.
inline void store_settings(ISetting& settings, const setting_values& values) {
    const auto text = [](std::string_view view) {
        return tagSTRING{static_cast<std::uint32_t>(view.size()), view.data()};
    };
    for (const auto& [name, value] : values) {
        // The first slash separates, so a key may contain slashes but a section may not: "a/b/c"
        // gives section "a" and key "b/c".
        const std::size_t slash = name.find('/');
        const std::string section = name.substr(0, slash), key = name.substr(slash + 1);
        settings.SetString(text(section), text(key), text(value));
    }
}

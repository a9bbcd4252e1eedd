#include "host/stores/setting_service.h"

#include "plugin_support/com/string_ex.h"

namespace pindrel {
namespace {

using plugin_support::scoped_lock;
using plugin_support::STRING_EX;

template <class T>
T as_argument(T number) {
    return number;
}
STRING_EX as_argument(const std::string& text) {
    return text;
}

} // namespace

// Sets a value and posts the change event. A value that was missing is reported with the new one as its old
// one.
template <class T, class Given, class Event, class Find, class Set>
HRESULT CSetting::change(tagSTRING section, tagSTRING key, Given value, Event event, Find&& find, Set&& set) {
    return platform::catch_bad_alloc([&] {
        const T now(value);
        const scoped_lock guard(lock_);
        const std::optional<T> before = find();
        set();
        if (section.view() != "env" || before == now) return;
        changes_->post([=, self = com_ptr<CSetting>(this), section = std::string(section.view()),
                        key = std::string(key.view())] {
            self->raise(event, STRING_EX(section), STRING_EX(key), as_argument(before.value_or(now)),
                        as_argument(now));
            return S_OK;
        });
    });
}

HRESULT CSetting::SetInt64(tagSTRING section, tagSTRING key, std::int64_t value) {
    return change<std::int64_t>(
        section, key, value, &ISettingEvents::OnInt64Changed,
        [&] { return values_.find_int64(section.view(), key.view()); },
        [&] { values_.set_int64(section.view(), key.view(), value); });
}

HRESULT CSetting::SetInt(tagSTRING section, tagSTRING key, std::int32_t value) {
    return change<std::int32_t>(
        section, key, value, &ISettingEvents::OnIntChanged,
        [&] { return values_.find_bool(section.view(), key.view()); },
        [&] { values_.set_int(section.view(), key.view(), value); });
}

HRESULT CSetting::GetInt(tagSTRING section, tagSTRING key, std::int32_t* value) {
    return copy_out(value, [&] { return values_.find_bool(section.view(), key.view()); });
}

HRESULT CSetting::SetString(tagSTRING section, tagSTRING key, tagSTRING value) {
    return change<std::string>(
        section, key, value.view(), &ISettingEvents::OnStringChanged,
        [&] { return values_.find_string(section.view(), key.view()); },
        [&] { values_.set_string(section.view(), key.view(), value.view()); });
}

} // namespace pindrel

#include "host/objects/zu_data.h"

#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

namespace pindrel {
namespace {

using bencoding::var;
using plugin_support::return_string;
using plugin_support::STRING_EX;

const std::string name_member = "name";

bool is_named(tagSTRING member) {
    return member.length != 0 && member.data;
}

HRESULT copy_member(const std::string& name, var& member, IZuData& target) {
    if (name.empty()) return S_OK; // an unnamed member cannot be read
    if (const auto* number = member.get_if<std::int64_t>()) return target.SetInt64(STRING_EX(name), *number);
    if (const auto* text = member.get_if<std::string>())
        return target.SetString(STRING_EX(name), STRING_EX(*text));
    if (!member.get_if<var::dictionary>()) return S_OK;
    CZuData nested(std::move(member));
    return target.SetData(STRING_EX(name), &nested);
}

} // namespace

CZuData::CZuData(std::string name) : counted("CZuData") {
    value_.as<var::dictionary>()[name_member].as<std::string>() = std::move(name);
}

template <class Action>
HRESULT CZuData::locked(Action&& action) {
    const plugin_support::scoped_lock guard(lock_);
    return platform::catch_bad_alloc(action);
}

template <class T, class Value>
HRESULT CZuData::set(tagSTRING member, Value&& value) {
    if (!is_named(member)) return E_INVALIDARG;
    return locked([&] {
        value_.as<var::dictionary>()[member.data].template as<T>() = std::forward<Value>(value);
        return S_OK;
    });
}

template <class T, class Deliver>
HRESULT CZuData::get(tagSTRING member, const void* out, Deliver&& deliver) {
    if (!is_named(member) || !out) return E_INVALIDARG;
    return locked([&] {
        const auto& members = value_.as<var::dictionary>();
        const auto found = members.find(member.data);
        if (found == members.end()) return E_FAIL;
        const T* value = found->second.template get_if<T>();
        return value ? deliver(*value) : E_UNEXPECTED;
    });
}

HRESULT CZuData::SetName(tagSTRING name) {
    return set<std::string>(STRING_EX(name_member), name.view());
}

HRESULT CZuData::GetName(IStringSetter* name) {
    if (!name) return E_INVALIDARG;
    return locked(
        [&] { return return_string(value_.as<var::dictionary>()[name_member].as<std::string>(), name); });
}

HRESULT CZuData::SetInt64(tagSTRING member, std::int64_t value) {
    return set<std::int64_t>(member, value);
}

HRESULT CZuData::GetInt64(tagSTRING member, std::int64_t* value) {
    return get<std::int64_t>(member, value, [&](std::int64_t found) {
        *value = found;
        return S_OK;
    });
}

HRESULT CZuData::SetString(tagSTRING member, tagSTRING value) {
    return set<std::string>(member, value.view());
}

HRESULT CZuData::GetString(tagSTRING member, IStringSetter* value) {
    return get<std::string>(member, value,
                            [&](const std::string& found) { return return_string(found, value); });
}

HRESULT CZuData::SetData(tagSTRING member, IZuData* source) {
    if (!is_named(member) || !source) return E_INVALIDARG;
    return platform::catch_bad_alloc([&] {
        CZuData copy;
        const HRESULT copied = source->CopyTo(&copy);
        return failed(copied) ? copied
                              : set<var::dictionary>(member, std::move(copy.value_.as<var::dictionary>()));
    });
}

HRESULT CZuData::GetData(tagSTRING member, IZuData** copy) {
    return get<var::dictionary>(member, copy, [&](const var::dictionary& found) {
        var value;
        value.as<var::dictionary>() = found;
        *copy = new CZuData(std::move(value));
        return S_OK;
    });
}

HRESULT CZuData::Encode(IStringSetter* bencode) {
    if (!bencode) return E_INVALIDARG;
    return locked([&] { return return_string(bencoding::encode(value_), bencode); });
}

HRESULT CZuData::Decode(tagSTRING bencode) {
    return locked([&] {
        value_ = {};
        auto value = bencoding::decode(bencode.view());
        if (!value) return E_FAIL;
        value_ = std::move(*value);
        return S_OK;
    });
}

HRESULT CZuData::CopyTo(IZuData* target) {
    if (!target) return E_INVALIDARG;
    var::dictionary members;
    std::string name;
    const HRESULT read = locked([&] {
        members = value_.as<var::dictionary>();
        name = members[name_member].as<std::string>();
    });
    if (failed(read)) return read;

    target->Clear();
    HRESULT result = target->SetName(STRING_EX(name));
    for (auto member = members.begin(); member != members.end() && succeeded(result); ++member)
        result = copy_member(member->first, member->second, *target);
    return result;
}

HRESULT CZuData::Clear() {
    return locked([&] { value_ = {}; });
}

} // namespace pindrel

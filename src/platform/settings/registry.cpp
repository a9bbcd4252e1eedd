#include "platform/settings/registry.h"

#include "platform/error.h"
#include "platform/internal/errno_table.h"
#include "platform/settings/internal/registry_file.h"

namespace platform {
namespace {

constexpr char separator = '\\';

const char* path_of(registry_root root) {
    switch (root) {
    case registry_root::local_machine: return "HKEY_LOCAL_MACHINE\\";
    case registry_root::classes_root: return "HKEY_CURRENT_USER\\Software\\Classes\\";
    default: return "HKEY_CURRENT_USER\\";
    }
}

template <class Type>
std::optional<Type> read_value(const std::string& path, std::string_view name) {
    const auto keys = read_registry_file();
    if (!keys) return std::nullopt;
    if (const auto key = keys->find(path); key != keys->end()) {
        const auto value = key->second.find(name);
        if (value != key->second.end() && std::holds_alternative<Type>(value->second))
            return std::get<Type>(value->second);
    }
    set_last_error(file_not_found);
    return std::nullopt;
}

bool write_value(const std::string& path, std::string_view name, const registry_value& value) {
    return change_registry_file([&](registry_keys& keys) {
        const auto key = keys.find(path);
        if (key == keys.end()) return file_not_found;
        key->second[std::string(name)] = value;
        return no_error;
    });
}

} // namespace

registry_key::registry_key(registry_root root, std::string_view path) : path_(path_of(root)) {
    for (const char c : path)
        if (c != separator || path_.back() != separator) path_ += c;
    if (path_.back() == separator) path_.pop_back();
}

bool registry_key::exists() const {
    const auto keys = read_registry_file();
    return keys && report(keys->contains(path_) ? no_error : file_not_found);
}

std::vector<std::string> registry_key::subkeys() const {
    std::vector<std::string> names;
    const auto keys = read_registry_file();
    if (!keys) return names;
    const std::string prefix = path_ + separator;
    for (auto key = keys->lower_bound(prefix); key != keys->end(); ++key) {
        if (!equal_ignoring_case(std::string_view(key->first).substr(0, prefix.size()), prefix)) break;
        const std::string name = key->first.substr(prefix.size());
        if (name.find(separator) == name.npos) names.push_back(name);
    }
    return names;
}

bool registry_key::create() const {
    return change_registry_file([&](registry_keys& keys) {
        for (std::size_t end = 0; end != path_.npos;) {
            end = path_.find(separator, end + 1);
            keys.try_emplace(path_.substr(0, end));
        }
        return no_error;
    });
}

bool registry_key::delete_tree() const {
    const std::string prefix = path_ + separator;
    const auto is_below = [&](const auto& key) {
        return equal_ignoring_case(std::string_view(key.first).substr(0, prefix.size()), prefix);
    };
    return change_registry_file([&](registry_keys& keys) {
        return keys.erase(path_) + std::erase_if(keys, is_below) > 0 ? no_error : file_not_found;
    });
}

std::optional<std::string> registry_key::read_text(std::string_view name) const {
    return read_value<std::string>(path_, name);
}

std::optional<std::uint32_t> registry_key::read_number(std::string_view name) const {
    return read_value<std::uint32_t>(path_, name);
}

bool registry_key::write_text(std::string_view name, std::string_view text) const {
    return write_value(path_, name, std::string(text));
}

bool registry_key::write_number(std::string_view name, std::uint32_t number) const {
    return write_value(path_, name, number);
}

bool registry_key::delete_value(std::string_view name) const {
    return change_registry_file([&](registry_keys& keys) {
        const auto key = keys.find(path_);
        return key != keys.end() && key->second.erase(std::string(name)) > 0 ? no_error : file_not_found;
    });
}

} // namespace platform

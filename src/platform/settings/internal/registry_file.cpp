#include "platform/settings/internal/registry_file.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/internal/file_replacement.h"
#include "platform/files/internal/program_folder.h"
#include "platform/files/path.h"
#include "platform/files/whole_file.h"
#include "platform/internal/errno_table.h"

#include <cerrno>
#include <nlohmann/json.hpp>

namespace platform {
namespace {

using nlohmann::json;

constexpr const char* file_name = "\\registry.json";

// Returns nullopt if the text is not a registry.
std::optional<registry_keys> decode(std::string_view text) {
    const json file = json::parse(text, nullptr, /*allow_exceptions=*/false);
    if (!file.is_object()) return std::nullopt;
    registry_keys keys;
    for (const auto& [path, stored] : file.items()) {
        if (!stored.is_object()) return std::nullopt;
        registry_values& values = keys[path];
        for (const auto& [name, value] : stored.items()) {
            if (value.is_string())
                values[name] = value.get<std::string>();
            else if (value.is_number_unsigned() && value.get<std::uint64_t>() <= UINT32_MAX)
                values[name] = value.get<std::uint32_t>();
            else
                return std::nullopt;
        }
    }
    return keys;
}

// Returns nullopt if a name or text is not UTF-8.
std::optional<std::string> encode(const registry_keys& keys) {
    json file = json::object();
    for (const auto& [path, values] : keys) {
        json& stored = file[path] = json::object();
        for (const auto& [name, value] : values)
            stored[name] = std::visit([](const auto& held) { return json(held); }, value);
    }
    try {
        return file.dump(2) + '\n';
    } catch (const json::type_error&) {
        return std::nullopt;
    }
}

// Returns the keys that a writer starts from, or nullopt with the reason in last_error().
std::optional<registry_keys> keys_to_change(const file_replacement& file, const std::string& path) {
    const auto text = file.read_old();
    if (!text) {
        if (errno == ENOENT) return registry_keys();
        fail_with_file_error(); // never replace what we could not read
        return std::nullopt;
    }
    if (auto keys = decode(*text)) return keys;
    if (!write_whole_file(path + ".bad", *text)) return std::nullopt;
    write_debug_text(path + " is damaged; a copy is kept as .bad");
    return registry_keys();
}

} // namespace

std::optional<registry_keys> read_registry_file() {
    const auto folder = program_folder();
    if (!folder) return std::nullopt;
    const auto text = read_whole_file(*folder + file_name);
    if (!text) return means_missing(last_error()) ? std::optional(registry_keys()) : std::nullopt;
    auto keys = decode(*text);
    if (!keys) set_last_error(registry_corrupt);
    return keys;
}

bool change_registry_file(const std::function<std::uint32_t(registry_keys&)>& change) {
    const auto folder = program_folder();
    if (!folder || !create_directory_tree(*folder, folder_access::owner_only)) return false;
    const std::string path = *folder + file_name;
    const auto native = native_path(path);
    if (!native) return false;
    file_replacement file(*native);
    if (!file) return fail_with_file_error();

    const auto old_keys = keys_to_change(file, path);
    if (!old_keys) return false;
    registry_keys keys = *old_keys;
    if (!report(change(keys))) return false;
    if (keys == *old_keys) return true;
    const auto text = encode(keys);
    if (!text) return report(invalid_parameter);
    return file.finish(*text) || fail_with_file_error();
}

} // namespace platform

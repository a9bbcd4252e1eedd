#include "plugin_support/machine/product_key.h"

#include "platform/settings/registry.h"
#include "plugin_support/files/file_version.h"
#include "plugin_support/files/paths.h"

#include <optional>

namespace plugin_support {
namespace {

constexpr const char* default_channel = "10001";
constexpr std::size_t max_value_length = 64;

std::optional<platform::registry_key> find_product_key() {
    for (const char* path :
         {"SOFTWARE\\Norvek Network\\Norvek", "SOFTWARE\\Wow6432Node\\Norvek Network\\Norvek"}) {
        platform::registry_key key(platform::registry_root::local_machine, path);
        if (key.exists()) return key;
    }
    return std::nullopt;
}

std::string read_value(const platform::registry_key& key, std::string_view name) {
    const std::string text = key.read_text(name).value_or("");
    return text.size() <= max_value_length ? text.substr(0, text.find('\0')) : "";
}

} // namespace

std::string read_product_reg_value(std::string_view name) {
    if (name.empty()) return {};
    const auto key = find_product_key();
    return key ? read_value(*key, name) : "";
}

std::string read_channel() {
    const auto key = find_product_key();
    return key ? read_value(*key, "Channel") : default_channel;
}

std::string product_version() {
    const std::string installed = read_product_reg_value("Version");
    return installed.empty() ? file_version_string(get_exe_path()) : installed;
}

} // namespace plugin_support

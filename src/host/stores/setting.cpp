#include "host/stores/setting.h"

#include "host/stores/profile_entry.h"
#include "platform/process/module.h"
#include "platform/settings/profile.h"
#include "plugin_support/files/paths.h"

namespace pindrel {
namespace {

using plugin_support::scoped_lock;

constexpr std::string_view file_name = "i18n_config.ini";

std::string join(std::string_view a, std::string_view b) {
    return std::string(a).append(b);
}

} // namespace

setting::setting() : setting(join(plugin_support::get_module_dir(), file_name)) {}

// The values that the host determines itself take precedence over the file's.
setting::setting(std::string_view file) {
    const auto version =
        platform::read_file_version(platform::program_path()).value_or(platform::file_version{});
    plugin_settings known(*this);
    known.set_int64("env", "product_release_id", version.major * 65536LL + version.revision);
    known.set_string("env", "vorhelm_version",
                     std::to_string(version.major) + '.' + std::to_string(version.minor) + '.' +
                         std::to_string(version.build) + '.' + std::to_string(version.revision));
    load(file);
    known.set_string("env", "setting_file_name", file_name);
}

void setting::load(std::string_view file) {
    for (const std::string& section : platform::profile_sections(file))
        for (const std::string& line : platform::profile_section(file, section)) {
            const profile_entry entry(line);
            values_.try_emplace(join(section, entry.key), entry.value); // the first of two wins
        }
}

std::optional<std::string> setting::find_string(std::string_view section, std::string_view key) const {
    const scoped_lock guard(lock_);
    const auto found = values_.find(join(section, key));
    if (found == values_.end()) return std::nullopt;
    return found->second;
}

void setting::set_string(std::string_view section, std::string_view key, std::string_view value) {
    const scoped_lock guard(lock_);
    values_[join(section, key)] = value;
}

std::optional<std::string> plugin_settings::find_string(std::string_view section,
                                                        std::string_view key) const {
    return all_.find_string(join(section, "_i"), join(key, "_o"));
}

void plugin_settings::set_string(std::string_view section, std::string_view key, std::string_view value) {
    all_.set_string(join(section, "_i"), join(key, "_o"), value);
}

} // namespace pindrel

#include "plugins/update/settings_file.h"

#include "platform/files/directory.h"
#include "platform/settings/profile.h"
#include "platform/text/text.h"
#include "plugin_support/files/file_version.h"
#include "plugin_support/files/paths.h"

namespace quorel {
namespace {

constexpr std::string_view statistics = "STATISTIC";
constexpr std::string_view queries_key = "updaterequire", descriptions_key = "getupdateinfo",
                           packages_key = "getupdatepackage", successes_key = "updatesuccess";

} // namespace

settings_file::counters settings_file::read_counters() const {
    const auto count = [this](std::string_view key) {
        return platform::read_profile_int(path_, statistics, key, 0);
    };
    return {count(queries_key), count(descriptions_key), count(packages_key), count(successes_key)};
}

void settings_file::clear_counters() const {
    const platform::profile_value none[] = {
        {queries_key, ""}, {descriptions_key, ""}, {packages_key, ""}, {successes_key, ""}};
    platform::write_profile(path_, statistics, none);
}

void settings_file::count_query() const {
    platform::write_profile(path_, statistics, queries_key, std::to_string(read_counters().queries + 1));
}

bool settings_file::needs_install() const {
    return platform::equal_ignoring_case(platform::read_profile(path_, "UPDATER", "needinstall").value_or(""),
                                         "true");
}

std::string settings_file::get_application_version() const {
    constexpr std::string_view section = "APPLICATION", key = "version";
    std::string version = platform::read_profile(path_, section, key).value_or("");
    if (!version.empty()) return version;
    version = plugin_support::get_file_version_text(plugin_support::get_exe_path());
    platform::create_directory_tree(plugin_support::get_parent_path(path_),
                                    platform::folder_access::owner_only);
    platform::write_profile(path_, section, key, version);
    return version;
}

} // namespace quorel

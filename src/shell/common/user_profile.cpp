#include "shell/common/user_profile.h"

#include "platform/files/directory.h"
#include "platform/settings/profile.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/text/decimal.h"
#include "shell/common/conversions.h"

namespace shell {
namespace {

constexpr std::string_view section = "property";

} // namespace

user_profile user_profile::InitUserProfile() {
    const std::string folder = plugin_support::get_app_data_dir(/*create=*/false, /*common=*/false) + "bin";
    platform::create_directory_tree(folder, platform::folder_access::owner_only);
    return user_profile(folder + "\\user.db");
}

std::string user_profile::read(std::string_view key) const {
    return platform::read_profile(path_, section, key).value_or("");
}

void user_profile::write(std::string_view key, std::string_view value) const {
    platform::write_profile(path_, section, key, value);
}

std::string user_profile::GetUserAccount() const {
    return read("acc");
}
void user_profile::SetUserAccount(std::string_view name) const {
    write("acc", name);
}
std::string user_profile::GetUserFlag() const {
    return read("flag");
}
void user_profile::SetUserFlag(std::string_view flag) const {
    write("flag", flag);
}
bool user_profile::IsUserFlagSet() const {
    return GetUserFlag() == "Y";
}
std::string user_profile::GetUserSyncDir() const {
    return read("syncdir");
}
void user_profile::SetUserSyncDir(std::string_view folder) const {
    write("syncdir", folder);
}

user_profile::space_texts user_profile::GetUserSpace() const {
    return {read("ust"), read("lst"), read("mst")};
}
std::int32_t user_profile::GetUserPe() const {
    return platform::read_profile_int(path_, section, "pe", 0);
}

void user_profile::write_space(std::uint64_t used, std::uint64_t total) const {
    if (!IsUserFlagSet()) return;
    const std::uint64_t free = used < total ? total - used : 0;
    const std::string used_percentage = FormatPercent(used, total);
    const std::string used_text = FormatSize(used) + "  " + used_percentage;
    const std::string free_text = FormatSize(free) + "  " + FormatPercent(free, total);
    const std::string total_text = FormatSize(total);
    const std::string number = std::to_string(plugin_support::string_to_long(used_percentage));
    const platform::profile_value values[] = {
        {"ust", used_text}, {"lst", free_text}, {"mst", total_text}, {"pe", number}};
    platform::write_profile(path_, section, values);
}

} // namespace shell

#include "plugin_support/files/folders.h"

#include "platform/files/access.h"
#include "platform/files/directory.h"
#include "platform/files/path.h"
#include "plugin_support/files/files.h"

#include <algorithm>

namespace plugin_support {
namespace {

std::string data_folder(platform::known_folder base, const char* below, bool create) {
    const std::string path = platform::find_folder(base).value_or("c:") + below;
    if (create) platform::create_directory_tree(path, platform::folder_access::owner_only);
    return path + '\\';
}

} // namespace

std::string get_app_data_dir(bool create, bool common) {
    const auto base = common ? platform::known_folder::common_data : platform::known_folder::user_data;
    return data_folder(base, "\\Norvek Network\\Norvek", create);
}

std::string get_profile_dir(bool create) {
    return data_folder(platform::known_folder::common_data, "\\Profile", create);
}

int grant_users_full_access(std::string_view path) {
    return platform::grant_full_access(path);
}

bool create_directories(std::string_view path, bool grant) {
    if (!grant) return platform::create_directory_tree(path);
    const std::size_t last = path.rfind('\\');
    return (last == path.npos || platform::create_directory_tree(path.substr(0, last))) &&
           grant_users_full_access(path);
}

bool delete_directory_contents(std::string_view folder) {
    const auto listing = platform::list_directory(folder);
    if (!listing) return true;
    const auto remove = [&](const platform::directory_entry& entry) {
        return entry.name == "." || entry.name == ".." ||
               platform::delete_tree(std::string(folder).append("\\").append(entry.name));
    };
    return std::ranges::all_of(*listing, remove) && listing->complete();
}

bool remove_directory_tree(std::string_view folder) {
    return is_directory(folder) && platform::delete_tree(folder);
}

} // namespace plugin_support

#include "platform/desktop/theme_icons.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/path.h"

#include <fcntl.h>
#include <functional>
#include <string>
#include <sys/stat.h>

namespace platform {
namespace {

// The theme that all others fall back to.
std::string user_theme() {
    const auto data = find_folder(known_folder::desktop_data);
    return data ? *data + "\\icons\\hicolor" : "";
}

using file_action = std::function<bool(const std::string& from, const std::string& to)>;

// Calls the action for each file below a folder, with its path below another one. Returns false if one fails.
bool for_each_file(const std::string& from, const std::string& to, const file_action& action) {
    const auto listing = list_directory(from);
    if (!listing) return false;
    bool result = true;
    for (const directory_entry& entry : *listing) {
        if (entry.name == "." || entry.name == "..") continue;
        const std::string name = '\\' + std::string(entry.name);
        result &= entry.info.is_directory() ? for_each_file(from + name, to + name, action)
                                            : action(from + name, to + name);
    }
    return result;
}

// Running programs look only at the time of the theme's folder.
void report_change(const std::string& theme) {
    if (const auto native = native_path(theme)) utimensat(AT_FDCWD, native->c_str(), nullptr, 0);
}

std::string parent_of(const std::string& path) {
    return path.substr(0, path.rfind('\\'));
}

} // namespace

bool add_theme_icons(std::string_view folder) {
    const std::string theme = user_theme();
    if (theme.empty()) return false;
    const bool result = for_each_file(std::string(folder), theme, [](const auto& from, const auto& to) {
        return create_directory_tree(parent_of(to)) && copy_file(from, to, if_exists::replace);
    });
    report_change(theme);
    return result;
}

bool remove_theme_icons(std::string_view folder) {
    const std::string theme = user_theme();
    if (theme.empty()) return false;
    const bool result = for_each_file(std::string(folder), theme, [](const auto&, const auto& to) {
        const bool is_gone =
            delete_file(to) || last_error() == file_not_found || last_error() == path_not_found;
        // Folders with other icons stay.
        if (remove_directory(parent_of(to))) remove_directory(parent_of(parent_of(to)));
        return is_gone;
    });
    report_change(theme);
    return result;
}

} // namespace platform

// The folders where the system keeps its data, and whole trees of folders.
#pragma once

#include "platform/text/text.h"

#include <string>
#include <string_view>

namespace plugin_support {

// Both end with a backslash. With `create` they are made when they are missing, for their user alone; one
// that cannot be made shows when it is used.
std::string get_app_data_dir(bool create, bool common);
std::string get_profile_dir(bool create);

// Lets every user do everything with a file or folder, and with what is made inside it later: 1 when that
// worked, else 0.
int grant_users_full_access(std::string_view path);

// Makes a folder and those above it. True when it is there afterwards.
//
// With `grant` the folder is also opened to every user. What follows the last backslash must then exist, so a
// path to be made ends with one.
bool create_directories(std::string_view path, bool grant);

// Links are removed, never followed. False when an entry could not be removed.
bool delete_directory_contents(std::string_view folder); // true, too, when the folder cannot be read
bool remove_directory_tree(std::string_view folder);

inline int grant_users_full_access_w(std::u16string_view path) {
    return grant_users_full_access(platform::to_utf8(path));
}
inline bool create_directories_w(std::u16string_view path, bool grant) {
    return create_directories(platform::to_utf8(path), grant);
}
inline bool delete_directory_contents_w(std::u16string_view folder) {
    return delete_directory_contents(platform::to_utf8(folder));
}
inline bool remove_directory_tree_w(std::u16string_view folder) {
    return remove_directory_tree(platform::to_utf8(folder));
}

} // namespace plugin_support

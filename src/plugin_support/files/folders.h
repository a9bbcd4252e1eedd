// The system's data folders, and operations on whole folder trees.
#pragma once

#include "platform/text/text.h"

#include <string>
#include <string_view>

namespace plugin_support {

// Both return a path that ends with a backslash. With `create`, a missing folder is created, accessible only
// to its owner; a failure to create it shows only when the path is used.
std::string get_app_data_dir(bool create, bool common);
std::string get_profile_dir(bool create);

// Gives every user full access to a file or folder, and to whatever is later created inside it. Returns 1 on
// success and 0 on failure.
int grant_users_full_access(std::string_view path);

// Creates a folder and its missing parents. Returns true if it exists afterwards.
//
// With `grant`, every user also gets full access to it. Only the part before the last backslash is then
// created, so end the path with a backslash.
bool create_directories(std::string_view path, bool grant);

// Both delete recursively; links are removed, never followed. They return false if an entry could not be
// removed.
bool delete_directory_contents(std::string_view folder); // also true if the folder cannot be listed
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

// The install paths of the program and of this library. Folder paths end with a backslash; a path that cannot
// be determined is empty.
#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

std::string get_exe_path();
std::string get_exe_dir();

// These describe the library that contains the calling code.
std::string get_module_path();
std::string get_module_dir();
std::string get_module_file_name();

// Returns the text before the last backslash, or all of it if there is none.
std::string get_parent_path(std::string_view path);
std::u16string get_parent_path_w(std::u16string_view path);

// Returns true if the text, appended to a folder's path, can only name an entry of that folder.
bool is_single_name(std::string_view text);

} // namespace plugin_support

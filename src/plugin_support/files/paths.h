// Where the program and this library are installed. Folders end with a backslash; what cannot be told is
// empty.
#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

std::string get_exe_path();
std::string get_exe_dir();

// Of the library that the calling code is a part of.
std::string get_module_path();
std::string get_module_dir();
std::string get_module_file_name();

// The text before the last backslash, or all of it when there is none.
std::string get_parent_path(std::string_view path);
std::u16string get_parent_path_w(std::u16string_view path);

} // namespace plugin_support

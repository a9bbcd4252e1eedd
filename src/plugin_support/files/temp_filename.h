// What a download keeps on disk: its data file and its progress file stand beside the file that it will
// become and carry its name with a suffix. At the end the data file gets the final name, or a numbered one
// when that is taken: "film(1).avi".
#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

std::string data_file_name(std::string_view path); // + ".vq"
std::string cfg_file_name(std::string_view path);  // + ".vq.cfg"
std::string strip_temp_suffix(std::string_view name);

std::string get_file_ext_lower(std::string_view name); // without the dot
std::string strip_file_ext(std::string_view name);

// The first of the name, "name(1)", "name(2)", ... that no file has in the folder, which ends with a
// separator. A name with a progress file is taken too, and with `check_data_file` one with a data file.
std::string get_unique_file_name(std::string_view folder, std::string_view name, bool check_data_file);

// Whether the second is the first one's name, or one of its numbered ones.
bool is_same_or_numbered_name(std::string_view first, std::string_view second);

// Renames a data file to its final name and returns the new path. Throws a std::logic_error for any other
// file, and a file_exception when the renaming fails.
std::string make_final_name(std::string_view data_file);

} // namespace plugin_support

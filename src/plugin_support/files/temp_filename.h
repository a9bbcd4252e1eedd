// The names of a download's temporary files. The data file and the progress file are in the target's folder
// and have its name plus a suffix. On completion the data file is renamed to the target name, or to a
// numbered one if that is taken: "film(1).avi".
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace plugin_support {

std::string data_file_name(std::string_view path); // + ".vq"
std::string cfg_file_name(std::string_view path);  // + ".vq.cfg"
std::string strip_temp_suffix(std::string_view name);

std::string get_file_ext_lower(std::string_view name); // without the dot
std::string strip_file_ext(std::string_view name);

// Returns the first of `name`, "name(1)", "name(2)", ... that is unused in the folder, whose path must end
// with a separator. A name also counts as used if it has a progress file or, with `check_data_file`, a data
// file. A candidate longer than `max_length` is cut as by cut_file_name, and keeps its number. `tidy_up` is
// called with each path before that is examined.
std::string get_unique_file_name(std::string_view folder, std::string_view name, bool check_data_file,
                                 std::size_t max_length = std::string::npos,
                                 const std::function<void(const std::string& path)>& tidy_up = {});

// Returns the name cut to at most `max_length` bytes, between two characters. It keeps its extension unless
// that leaves no room for anything else.
std::string cut_file_name(std::string_view name, std::size_t max_length);

// Returns true if `second` is `first` or a numbered variant of it.
bool is_same_or_numbered_name(std::string_view first, std::string_view second);

// Renames a data file to its final name and returns the new path. Throws std::logic_error if the path is not
// a data file's, and file_exception if the rename fails.
std::string make_final_name(std::string_view data_file);

} // namespace plugin_support

// Files by their names. The forms that end in _w take UTF-16, and leave the names out of the texts they
// throw.
#pragma once

#include "platform/text/text.h"

#include <cstdint>
#include <string_view>

namespace plugin_support {

// Both also take a pattern such as `C:\Norvek\*.txt`, for the first file that matches.
std::int64_t get_file_size_by_name(std::string_view path); // -1 when there is none
bool file_exists(std::string_view path);                   // or a folder

bool is_directory(std::string_view path);
bool create_directory(std::string_view path); // false, too, when it exists

// These throw a file_exception.
void rename_file(std::string_view from, std::string_view to); // also to another folder
void rename_file_w(std::u16string_view from, std::u16string_view to);
void delete_file(std::string_view path);
// True as well when the target exists and is not to be overwritten: it is then left as it is.
bool copy_file(std::string_view from, std::string_view to, bool overwrite);
bool copy_file_w(std::u16string_view from, std::u16string_view to, bool overwrite);

inline std::int64_t get_file_size_by_wide_name(std::u16string_view path) {
    return get_file_size_by_name(platform::to_utf8(path));
}
inline bool file_exists_w(std::u16string_view path) {
    return file_exists(platform::to_utf8(path));
}
inline bool is_directory_w(std::u16string_view path) {
    return is_directory(platform::to_utf8(path));
}
inline bool create_directory_w(std::u16string_view path) {
    return create_directory(platform::to_utf8(path));
}
inline void delete_file_w(std::u16string_view path) {
    delete_file(platform::to_utf8(path));
}

} // namespace plugin_support

// File operations by path. The _w variants take UTF-16 and omit the paths from their exception texts.
#pragma once

#include "platform/text/text.h"

#include <cstdint>
#include <string_view>

namespace plugin_support {

// Both also accept a pattern such as `C:\Norvek\*.txt`, and use the first match.
std::int64_t get_file_size_by_name(std::string_view path); // returns -1 if there is no such file
bool file_exists(std::string_view path);                   // also true for a folder

bool is_directory(std::string_view path);
bool create_directory(std::string_view path); // also returns false if it already exists

// These throw a file_exception on failure.
void rename_file(std::string_view from, std::string_view to); // can move to another folder
void rename_file_w(std::u16string_view from, std::u16string_view to);
void delete_file(std::string_view path);
// Copies a file. Without `overwrite`, an existing target is left unchanged and the result is still true.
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

// Helpers for paths, files and folders, including temporary ones. Nothing in the program calls them: it has
// make_spare_file() copy files, and changes what people keep in the sync folder only through guarded_folder.
#pragma once

#include "platform/error.h"
#include "sync_engine/base/files/file_handle.h"

#include <string>
#include <string_view>

namespace halvesta::file_util {

// Paths.
bool make_absolute_path(file_path& path);
file_path directory_of(const file_path& path); // of an absolute path; a trailing separator marks a folder
bool path_lies_under(const file_path& parent, const file_path& child); // ignores the case of A to Z
bool ends_with_separator(const file_path& path);
bool ensure_trailing_separator(file_path& path); // false if it is not a folder
std::u16string extension_without_dot(const file_path& path);
std::u16string insert_before_last_dot(std::u16string_view text, std::u16string_view insertion);

// Files.
bool copy_file(const file_path& source, const file_path& target); // both replace the target
bool replace_file(const file_path& target, const file_path& source);
bool path_is_writable(const file_path& path);
bool set_file_times(const file_path& path, time_value last_accessed, time_value last_modified);
inline bool touch_file(const file_path& path, time_value time) {
    return set_file_times(path, time, time);
}
bool get_local_creation_time(platform::handle file, calendar_time& time);
bool get_local_creation_time(const file_path& path, calendar_time& time);

// Always returns false: this platform cannot delete files at the next boot, and they may be needed until
// then.
inline bool delete_after_reboot(const file_path&) {
    platform::set_last_error(platform::not_supported);
    return false;
}

// Folders.
int count_entries_created_since(const file_path& folder, time_value time);
bool is_directory_empty(const file_path& folder); // true if it is missing; false if it is unreadable
std::uint64_t compute_directory_size(const file_path& folder);
std::uint64_t compute_files_size(const file_path& folder, std::u16string_view pattern);

// The `code` of delete_empty_directory for a folder with content; other failures give the system's error.
inline constexpr std::int32_t folder_not_empty = -3008;
bool delete_empty_directory(const file_path& folder, std::int32_t& code);

// Each creates an empty file or folder under an unused name.
bool create_temp_file_in_dir(const file_path& folder, file_path& file);
bool create_temp_dir_in_dir(const file_path& folder, std::u16string_view prefix, file_path& created);
bool create_temp_file(file_path& file); // `file` is the temporary folder if only the creation fails
bool create_new_temp_dir(std::u16string_view prefix, file_path& created);

// Get the system's temporary folder, and the engine's data folder for this user or for all users.
bool get_temp_dir(file_path& folder);
bool get_data_folder(file_path& folder, bool per_user);

} // namespace halvesta::file_util

// Operations on local files and folders by path. On failure they return false and leave out arguments
// unchanged. What people keep in the sync folder is changed only through guarded_folder.
#pragma once

#include "platform/files/file.h"
#include "sync_engine/base/files/file_path.h"
#include "sync_engine/base/time_value.h"

#include <cstdint>

namespace halvesta::file_util {

struct file_info {
    std::uint64_t size = 0;
    bool is_directory = false;
    time_value last_modified = 0;
    time_value last_accessed = 0;
    time_value creation_time = 0; // the last-write time if the file system keeps none
    time_value birth_time = 0;    // the creation time, but 0 if the file system keeps none

    file_info() = default;
    explicit file_info(const platform::file_info& known);
};

// Returns false only if the path certainly does not exist. One that cannot be examined counts as existing,
// because what is missing here will be deleted everywhere.
bool path_exists(const file_path& path);
bool directory_exists(const file_path& path);

bool get_file_info(const file_path& path, file_info& info);
bool get_file_size(const file_path& path, std::uint64_t& size);
bool get_last_modified(const file_path& path, time_value& time);
bool get_creation_time(const file_path& path, time_value& time);

// Creates a folder and its missing parents. Returns true if the folder exists afterwards.
bool create_directory_tree(const file_path& path);

// Returns true for a path of 260 or more UTF-16 units, which the engine does not move, copy or delete.
inline bool is_too_long(const file_path& path) {
    return path.text().size() >= 260;
}

// Deletes a file, or with `recursive` also a folder; links are deleted, not followed. Also returns true if
// there was nothing to delete.
bool shell_delete(const file_path& path, bool recursive);

// Both move a file or folder, also across volumes. move_path replaces an existing file; shell_move never
// does.
bool move_path(const file_path& source, const file_path& target);
bool shell_move(const file_path& source, const file_path& target,
                platform::if_exists existing = platform::if_exists::fail);

// Copies a file, replacing an existing one, or with `recursive` a folder, which is copied completely or not
// at all. If the target is an existing folder, the copy is placed inside it.
bool shell_copy(const file_path& source, const file_path& target, bool recursive);

// Copies a folder like shell_copy. Without `recursive`, copies only its files, not its subfolders, into the
// target.
bool copy_path(const file_path& source, const file_path& target, bool recursive);

// Copies the source and then deletes it, unless something in it was not copied or has changed meanwhile.
bool copy_then_delete(const file_path& source, const file_path& target);

} // namespace halvesta::file_util

// Local files and folders by their paths. What fails returns false and leaves its results alone.
#pragma once

#include "platform/files/file_info.h"
#include "sync_engine/base/file_path.h"
#include "sync_engine/base/time_value.h"

#include <cstdint>

namespace halvesta::file_util {

struct file_info {
    std::uint64_t size = 0;
    bool is_directory = false;
    time_value last_modified = 0;
    time_value last_accessed = 0;
    time_value creation_time = 0;

    file_info() = default;
    explicit file_info(const platform::file_info& known);
};

// False only for what is certainly not there. A path that cannot be looked at counts as existing: what is
// missing here will be deleted everywhere.
bool path_exists(const file_path& path);
bool directory_exists(const file_path& path);

bool get_file_info(const file_path& path, file_info& info);
bool get_file_size(const file_path& path, std::uint64_t& size);
bool get_last_modified(const file_path& path, time_value& time);
bool get_creation_time(const file_path& path, time_value& time);

// Makes the folders above it, too. True when the folder is there afterwards.
bool create_directory_tree(const file_path& path);

// Files are hidden by the dot that their names begin with. All that the engine hides is named so.
inline bool hide_file(const file_path&) {
    return true;
}

// The engine moves, copies and deletes nothing whose path has 260 or more UTF-16 units.
inline bool is_too_long(const file_path& path) {
    return path.text().size() >= 260;
}

// True as well when there was nothing to delete. Folders are only deleted recursively. Links are deleted, not
// what they lead to.
bool shell_delete(const file_path& path, bool recursive);

// Moves a file or folder, also to another volume. move_path replaces a file in its way, shell_move nothing.
bool move_path(const file_path& source, const file_path& target);
bool shell_move(const file_path& source, const file_path& target);

// Copies a file, over another one if need be, or recursively a folder, which is copied whole or not at all.
// When the target is an existing folder, the copy goes inside.
bool shell_copy(const file_path& source, const file_path& target, bool recursive);

// The same for a folder; without `recursive` it copies the folder's files, not its folders, into the target.
bool copy_path(const file_path& source, const file_path& target, bool recursive);

// The source stays when anything in it was not copied, or has changed meanwhile.
bool copy_then_delete(const file_path& source, const file_path& target);

} // namespace halvesta::file_util

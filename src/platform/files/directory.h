// Listing and creating folders, and copying and deleting them recursively.
#pragma once

#include "platform/files/file_info.h"

#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

namespace platform {

struct directory_entry {
    std::string_view name; // points into the listing's buffer
    file_info info;
    bool has_info = true; // false if it could not be examined: `info` has its type but no size or times
};

// A snapshot of a folder: ".", "..", then its entries sorted by name, ignoring case. Names that the system
// cannot represent are omitted: those with a backslash or invalid UTF-8, and the second of two that differ
// only in case.
class directory_listing {
public:
    directory_listing(directory_listing&&) = default;
    directory_listing& operator=(directory_listing&&) = default;

    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    std::size_t size() const { return entries_.size(); }
    const directory_entry& operator[](std::size_t index) const { return entries_[index]; }
    bool complete() const { return complete_; } // true if no name was omitted

private:
    friend std::optional<directory_listing> list_directory(const path_argument& folder,
                                                           std::string_view pattern);
    directory_listing() = default;

    std::vector<char> names_;
    std::vector<directory_entry> entries_;
    bool complete_ = true;
};

// Lists the entries that match the pattern: `*` matches any text, `?` any character, and "*.*" every name.
// Fails with file_not_found if no name matches, and with access_denied for a locked folder.
std::optional<directory_listing> list_directory(const path_argument& folder, std::string_view pattern = "*");

enum class folder_access { normal, owner_only };

// Creates a folder, whose parent must exist. Fails with already_exists if a file or folder has that name.
bool create_directory(const path_argument& path, folder_access access = folder_access::normal);

// Creates a folder and its missing parents. Returns true if the folder exists afterwards.
bool create_directory_tree(std::string_view path, folder_access access = folder_access::normal);

// Removes an empty folder, or a link to a folder.
bool remove_directory(const path_argument& path);

// Copies a folder recursively, or a single file, to a path that does not exist yet. Links are copied as
// links. The copy gets its name only when it is complete and flushed to disk. Fails, leaving nothing behind,
// if anything cannot be copied, including names that listings omit.
bool copy_tree(std::string_view from, std::string_view to);

// Deletes a folder recursively, or a single file. Links are removed, never followed. Names that listings omit
// are kept, with their parent folders, and the call then fails with directory_not_empty. It continues after
// an entry that cannot be removed, and reports the first error.
bool delete_tree(const path_argument& path);

} // namespace platform

// Folders: what is in them, making them, and copying and removing them with all they hold.
#pragma once

#include "platform/files/file_info.h"

#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

namespace platform {

struct directory_entry {
    std::string_view name; // in the listing's own memory
    file_info info;
    bool known = true; // else the entry cannot be looked at, and `info` has its kind alone: no size, no times
};

// What a folder held when it was read: ".", "..", then its entries by name, whatever the case. Left out are
// names that cannot be expressed here: with a backslash inside, not valid UTF-8, or the second of two that
// differ only in case.
class directory_listing {
public:
    directory_listing(directory_listing&&) = default;
    directory_listing& operator=(directory_listing&&) = default;

    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    std::size_t size() const { return entries_.size(); }
    const directory_entry& operator[](std::size_t index) const { return entries_[index]; }
    bool complete() const { return complete_; } // no name was left out

private:
    friend std::optional<directory_listing> list_directory(std::string_view folder, std::string_view pattern);
    directory_listing() = default;

    std::vector<char> names_;
    std::vector<directory_entry> entries_;
    bool complete_ = true;
};

// In a pattern `*` stands for any text and `?` for any character, and "*.*" matches every name.
// file_not_found when no name matches.
std::optional<directory_listing> list_directory(std::string_view folder, std::string_view pattern = "*");

enum class folder_access { usual, owner_only };

// already_exists when there is a file or folder of that name. The folder above must exist.
bool create_directory(std::string_view path, folder_access access = folder_access::usual);

// Makes the folders above it, too. True when the folder is there afterwards.
bool create_directory_tree(std::string_view path, folder_access access = folder_access::usual);

// Removes an empty folder, or a link to a folder.
bool remove_directory(std::string_view path);

// Copies a folder with all that it holds, or a single file, to a free place. Links are copied as links. The
// copy gets its name when it is whole and on the disk. It fails when anything cannot be copied, also what
// listings leave out, and then leaves nothing new behind.
bool copy_tree(std::string_view from, std::string_view to);

// Deletes a folder with all that it holds, or a single file. Links are removed, never followed. What listings
// leave out stays, and so do the folders above it: the call then fails with directory_not_empty. An entry
// that cannot be removed does not stop the others; the first reason is reported.
bool delete_tree(std::string_view path);

} // namespace platform

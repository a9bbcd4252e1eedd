// The metadata of a file or folder.
#pragma once

#include "platform/files/path.h"
#include "platform/threads/clock.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace platform {

// The values are fixed: they are stored, and the code above relies on them.
enum file_attribute : std::uint32_t {
    attribute_read_only = 0x1,
    attribute_hidden = 0x2, // its name begins with a dot
    attribute_directory = 0x10,
    attribute_normal = 0x80, // none of the others
    attribute_link = 0x400,
};

// For a link, this describes the target, plus attribute_link; for a dangling link, the link itself. A tree
// walk must not follow links, or it may never end.
struct file_info {
    std::uint32_t attributes = 0;
    bool is_special = false;     // neither file, folder nor link: a FIFO, socket or device; its size is 0
    bool is_mount_point = false; // another file system, or another folder, is mounted here
    bool is_locked = false;      // an encrypted folder without its key: none of its names can be found
    bool has_birth_time = false;
    std::uint64_t size = 0;
    file_time created = 0; // the last-write time if the file system keeps no birth time
    file_time accessed = 0;
    file_time written = 0;

    bool is_directory() const { return attributes & attribute_directory; }
    bool is_link() const { return attributes & attribute_link; }
};

std::optional<file_info> get_file_info(const path_argument& path);

// Returns the birth time on an NTFS volume that is mounted through FUSE, where file_info has none, or else 0.
file_time read_ntfs_birth_time(std::string_view path);

} // namespace platform

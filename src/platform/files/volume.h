// Information about the volume that contains a path.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

struct volume_info {
    std::string file_system;     // "ext4", "NTFS", "FAT32", ...
    bool is_shared = false;      // others may change it, and folder_watch does not report that
    std::uint32_t serial_number; // stable until the file system is formatted again
    std::uint64_t free_space;    // bytes available to this user
    std::uint64_t total_space;
};

// Describes the volume that contains the path. Pass the full path, not just the drive: other volumes may be
// mounted anywhere below it.
std::optional<volume_info> get_volume_info(std::string_view path);

// Blocks until everything written to the volume so far is on the disk.
bool flush_volume(std::string_view path);

} // namespace platform

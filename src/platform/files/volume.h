// The volume that a path lies on.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

struct volume_info {
    std::string file_system;     // "ext4", "NTFS", "FAT32", ...
    std::uint32_t serial_number; // stays the same as long as the file system is not made anew
    std::uint64_t free_space;    // what this user may still write, in bytes
    std::uint64_t total_space;
};

// Ask with a whole path: other volumes may be mounted anywhere below a drive.
std::optional<volume_info> get_volume_info(std::string_view path);

// Everything written so far to the volume is on the disk when this returns.
bool flush_volume(std::string_view path);

} // namespace platform

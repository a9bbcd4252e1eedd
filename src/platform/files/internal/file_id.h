// The identity of a file, independent of its names. Private to the platform layer.
#pragma once

#include <compare>
#include <cstdint>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace platform {

struct file_id {
    std::uint64_t device;
    std::uint64_t inode;

    auto operator<=>(const file_id&) const = default;
};

inline file_id id_of(const struct stat& status) {
    return {status.st_dev, status.st_ino};
}

// Returns true if the file system of an open file or folder shows a block device as its own. Those on servers
// do not, nor do tmpfs, btrfs and overlays.
inline bool has_own_device(int opened) {
    struct stat status;
    return fstat(opened, &status) == 0 && major(status.st_dev) != 0;
}

// Returns true if the name, given as for openat, currently refers to the file.
inline bool name_refers_to(file_id file, int folder, const char* name, int flags = 0) {
    struct stat named;
    return fstatat(folder, name, &named, flags) == 0 && id_of(named) == file;
}
inline bool name_refers_to(int file, int folder, const char* name, int flags = 0) {
    struct stat opened;
    return fstat(file, &opened) == 0 && name_refers_to(id_of(opened), folder, name, flags);
}

} // namespace platform

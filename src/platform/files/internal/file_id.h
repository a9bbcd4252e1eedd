// The identity of a file, independent of its names. Private to the platform layer.
#pragma once

#include <compare>
#include <cstdint>
#include <fcntl.h>
#include <sys/stat.h>

namespace platform {

struct file_id {
    std::uint64_t device;
    std::uint64_t inode;

    auto operator<=>(const file_id&) const = default;
};

inline file_id id_of(const struct stat& status) {
    return {status.st_dev, status.st_ino};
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

// What tells files apart, whatever their names are. For this layer's own sources only.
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

// Whether a name, given as the calls that end in "at" take it, leads to the open file just now.
inline bool leads_to(int file, int folder, const char* name, int flags = 0) {
    struct stat opened, named;
    return fstat(file, &opened) == 0 && fstatat(folder, name, &named, flags) == 0 &&
           id_of(opened) == id_of(named);
}

} // namespace platform

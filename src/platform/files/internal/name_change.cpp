#include "platform/files/internal/name_change.h"

#include "platform/error.h"
#include "platform/internal/errno_table.h"

#include <cerrno>
#include <cstdio>

namespace platform {
namespace {

// Returns the entry's mode, or 0 if it does not exist.
mode_t mode_of(entry_name entry) {
    struct stat status;
    return fstatat(entry.folder, entry.name, &status, AT_SYMLINK_NOFOLLOW) == 0 ? status.st_mode : 0;
}

} // namespace

std::uint32_t result_of(int call) {
    return call == 0 ? no_error : file_error(errno);
}

bool is_directory(entry_name entry) {
    return S_ISDIR(mode_of(entry));
}

std::uint32_t unlink_entry(entry_name file) {
    return change_names({file}, [&] { return result_of(unlinkat(file.folder, file.name, 0)); });
}

std::uint32_t rename_entry(entry_name from, entry_name to, if_exists existing) {
    return change_names({from, to}, [&] { return rename_claimed(from, to, existing); });
}

std::uint32_t rename_claimed(entry_name from, entry_name to, if_exists existing) {
    if (renameat2(from.folder, from.name, to.folder, to.name, RENAME_NOREPLACE) == 0) return no_error;
    // EINVAL: the file system does not support the flag. Creating a hard link never replaces a file
    // either, but is impossible for folders and on some file systems.
    if (errno == EINVAL) {
        if (linkat(from.folder, from.name, to.folder, to.name, 0) == 0) {
            const std::uint32_t error = result_of(unlinkat(from.folder, from.name, 0));
            if (error != no_error) unlinkat(to.folder, to.name, 0);
            return error;
        }
        if (errno != EEXIST) errno = EINVAL;
    }
    if (errno == EEXIST && existing == if_exists::fail) return already_exists;
    if (errno != EEXIST && errno != EINVAL) return file_error(errno);
    if (mode_of(to) != 0) {
        if (existing == if_exists::fail) return already_exists;
        if (is_directory(from) || is_directory(to)) return access_denied;
    }
    return result_of(renameat(from.folder, from.name, to.folder, to.name));
}

std::uint32_t flush_opened(int descriptor) {
    if (fsync(descriptor) == 0) return no_error;
    const bool cannot_flush = errno == EINVAL || errno == EOPNOTSUPP;
    return cannot_flush ? no_error : file_error(errno);
}

std::uint32_t flush_name(const native_place& place) {
    const unique_descriptor folder = place.open_parent(O_RDONLY);
    return folder ? flush_opened(folder.get()) : file_error(errno);
}

} // namespace platform

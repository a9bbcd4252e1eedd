#include "platform/files/internal/file_writers.h"

#include "platform/files/file.h"
#include "platform/files/internal/file_object.h"
#include "platform/files/internal/native_place.h"
#include "platform/internal/descriptor.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>

namespace platform {
namespace {

// On these a lease is refused whenever the server has not delegated the file.
bool is_on_network(int file) {
    struct statfs volume{};
    if (fstatfs(file, &volume) != 0) return true;
    switch (static_cast<std::uint32_t>(volume.f_type)) {
    case NFS_SUPER_MAGIC:
    case SMB_SUPER_MAGIC:
    case SMB2_SUPER_MAGIC:
    case CIFS_SUPER_MAGIC: return true;
    default: return false;
    }
}

// `file` is open for reading only.
bool has_writers(int file) {
    if (is_on_network(file)) return false;
    // The kernel grants a read lease only while nobody has the file open for writing. Whoever opens it before
    // the lease is given up makes the kernel send a signal, and the default one would end this process.
    if (fcntl(file, F_SETSIG, SIGURG) != 0) return false;
    if (fcntl(file, F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN;
    fcntl(file, F_SETLEASE, F_UNLCK);
    return false;
}

} // namespace

bool has_writers(entry_name file) {
    const unique_descriptor opened(
        openat(file.folder, file.name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!opened) return errno == EWOULDBLOCK; // a program has a lease that allows it to write
    return has_writers(opened.get());
}

bool is_open_for_writing(const path_argument& path) {
    const auto place = locate(path);
    return place && has_writers({place->folder(), place->name()});
}

bool is_open_for_writing(handle file) {
    const auto object = find<file_object>(file);
    return object && has_writers(object->descriptor());
}

} // namespace platform

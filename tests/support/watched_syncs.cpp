#include "support/watched_syncs.h"

#include <cerrno>
#include <mutex>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

std::mutex lock;
std::function<int(int)> watcher; // guarded by lock

int sync_if_allowed(long system_call, int file) {
    const std::scoped_lock guard(lock);
    if (const int error = watcher ? watcher(file) : 0) {
        errno = error;
        return -1;
    }
    return static_cast<int>(syscall(system_call, file));
}

} // namespace

watched_syncs::watched_syncs(std::function<int(int)> on_sync) {
    const std::scoped_lock guard(lock);
    watcher = std::move(on_sync);
}

watched_syncs::~watched_syncs() {
    const std::scoped_lock guard(lock);
    watcher = nullptr;
}

// The program's own definitions take the place of the C library's, for the platform library too.
extern "C" [[gnu::visibility("default")]] int fsync(int file) {
    return sync_if_allowed(SYS_fsync, file);
}

extern "C" [[gnu::visibility("default")]] int fdatasync(int file) {
    return sync_if_allowed(SYS_fdatasync, file);
}

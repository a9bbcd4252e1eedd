#include "platform/files/internal/file_replacement.h"

#include "platform/files/internal/file_access.h"
#include "platform/files/internal/file_id.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>

namespace platform {
namespace {

// Returns the end of a chain of symbolic links, which need not exist.
std::filesystem::path follow_links(std::filesystem::path file) {
    std::error_code error;
    for (int links = 0; links < 40 && is_symlink(file, error); ++links)
        file = file.parent_path() / read_symlink(file, error);
    return file;
}

// Returns false, with errno set to EACCES, for a folder, pipe, socket or device.
bool require_regular(const struct stat& status) {
    if (!S_ISREG(status.st_mode)) errno = EACCES;
    return S_ISREG(status.st_mode);
}

// Returns no descriptor for anything but a regular file, and never waits for a pipe's other end.
unique_descriptor open_regular(const std::string& name, int flags) {
    unique_descriptor file(open(name.c_str(), flags | O_NONBLOCK | O_NOCTTY | O_CLOEXEC, 0600));
    struct stat status;
    if (file && (fstat(file.get(), &status) != 0 || !require_regular(status))) return {};
    return file;
}

// Opens and locks the temporary file; the lock serializes writers. The previous holder has renamed the file
// away, unless it was killed and left it behind.
unique_descriptor lock_temporary(const std::string& name) {
    const auto open_with = [&](int flags) { return open_regular(name, flags | O_NOFOLLOW); };
    for (int tries = 1000;; --tries) {
        unique_descriptor file = open_with(O_RDWR | O_CREAT);
        // The temporary file of a read-only file is itself read-only just before it is renamed.
        const bool is_read_only = !file && errno == EACCES;
        if (is_read_only) file = open_with(O_RDONLY);
        if (!file && is_read_only && errno == ENOENT) { // just renamed away, or the folder is read-only
            if (tries > 0) continue;
            errno = EACCES;
        }
        if (!file) return file;
        while (flock(file.get(), LOCK_EX) != 0)
            if (errno != EINTR) return {};
        if (!name_refers_to(file.get(), AT_FDCWD, name.c_str(), AT_SYMLINK_NOFOLLOW)) continue;
        if (!is_read_only) return file;
        if (unlink(name.c_str()) != 0) return {}; // left by a killed writer
    }
}

bool copy_owner_and_access(const std::string& old_name, const std::string& new_name) {
    struct stat old;
    if (stat(old_name.c_str(), &old) != 0) return errno == ENOENT;
    return require_regular(old) && (chown(new_name.c_str(), old.st_uid, old.st_gid) == 0 || errno == EPERM) &&
           copy_access(old_name, new_name);
}

bool write_whole(int file, std::string_view content) {
    if (ftruncate(file, 0) != 0) return false;
    while (!content.empty()) {
        const ssize_t count = write(file, content.data(), content.size());
        if (count >= 0)
            content.remove_prefix(static_cast<std::size_t>(count));
        else if (errno != EINTR)
            return false;
    }
    return fsync(file) == 0;
}

} // namespace

std::string temporary_name_of(std::string_view native_name) {
    const std::size_t last = native_name.rfind('/') + 1;
    return std::string(native_name).insert(last, 1, '~').append(".tmp");
}

file_replacement::file_replacement(const std::string& native_name) {
    name_ = follow_links(native_name);
    temporary_name_ = temporary_name_of(name_);
    temporary_ = lock_temporary(temporary_name_);
}

file_replacement::~file_replacement() {
    if (temporary_ && !finished_) unlink(temporary_name_.c_str());
}

std::optional<std::string> file_replacement::read_old() const {
    return read_native_file(name_);
}

bool file_replacement::finish(std::string_view content) {
    finished_ = temporary_ && write_whole(temporary_.get(), content) &&
                copy_owner_and_access(name_, temporary_name_) &&
                rename(temporary_name_.c_str(), name_.c_str()) == 0;
    return finished_;
}

std::optional<std::string> read_native_file(const std::string& native_name) {
    const unique_descriptor file = open_regular(native_name, O_RDONLY);
    if (!file) return std::nullopt;
    std::string content;
    char buffer[16384];
    while (const ssize_t count = read(file.get(), buffer, sizeof buffer)) {
        if (count > 0)
            content.append(buffer, static_cast<std::size_t>(count));
        else if (errno != EINTR)
            return std::nullopt;
    }
    return content;
}

} // namespace platform

/*
 * Copies an open file's content into a newly created file, and recreates symbolic links. make_copy
 * creates the target and passes it to fill_copy, which has the data moved in steps and then sets
 * times, sets permissions and flushes as far as the purpose asks. Errors come back as codes to
 * make_copy, which removes the incomplete target.
 */
#include "platform/files/internal/file_copy.h"

#include "platform/files/internal/file_access.h"
#include "platform/internal/errno_table.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <memory>
#include <random>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {
namespace {

constexpr std::size_t step = 1 << 20;

// Copies at most `step` bytes and returns the number copied.
transfer_result copy_some(file_object& from, file_object& to, std::uint64_t position, void* buffer) {
    // Explicit offsets leave the descriptors' own positions unused and unmoved.
    off_t in = static_cast<off_t>(position);
    off_t out = in;
    const ssize_t copied = copy_file_range(from.descriptor(), &in, to.descriptor(), &out, step, 0);
    if (copied > 0) return {no_error, static_cast<std::size_t>(copied)};
    // Not every pair of file systems supports that. A plain read also tells an error from the end of the
    // file.
    const transfer_result read = from.read(position, {{&buffer, 1}, step});
    if (read.error != no_error) return read;
    return to.write(position, {{&buffer, 1}, read.bytes});
}

// Here `size` only feeds the progress report: the loop runs until a read finds the end, so the
// source must be open for reading even if copy_file_range moves all the data. With full steps, a
// file of 2.5 MiB reports 0, 1, 2 and 2.5 MiB.
std::uint32_t copy_content(file_object& from, file_object& to, std::uint64_t size,
                           const copy_progress& progress) {
    const auto buffer = std::make_unique_for_overwrite<char[]>(step);
    for (std::uint64_t copied = 0;;) {
        if (progress && !progress(copied, size)) return request_aborted;
        const transfer_result more = copy_some(from, to, copied, buffer.get());
        if (more.error == end_of_file) return no_error;
        if (more.error != no_error) return more.error;
        copied += more.bytes;
    }
}

// A failing fstat counts as a change, so in doubt a move fails.
bool changed_since(const struct stat& before, const file_object& file) {
    struct stat now;
    return fstat(file.descriptor(), &now) != 0 || now.st_size != before.st_size ||
           now.st_mtim.tv_sec != before.st_mtim.tv_sec || now.st_mtim.tv_nsec != before.st_mtim.tv_nsec;
}

std::uint32_t fill_copy(file_object& source, const struct stat& status, file_object& copy, purpose why,
                        const copy_progress& progress) {
    const auto size = static_cast<std::uint64_t>(status.st_size);
    if (const std::uint32_t error = copy_content(source, copy, size, progress)) return error;
    // Set after the content, because writing would renew the write time. The access time is left
    // alone.
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, status.st_mtim};
    if (futimens(copy.descriptor(), times) != 0) return file_error(errno);
    if (why == purpose::tree) return no_error;
    const bool deletes_source = why == purpose::move;
    if (deletes_source && !copy_access(link_to(source.descriptor()), link_to(copy.descriptor())))
        return file_error(errno);
    if (const std::uint32_t error = copy.flush()) return error;
    // Checked last, against the status from before the first read, to notice writes during the
    // copy and the flush.
    return deletes_source && changed_since(status, source) ? sharing_violation : no_error;
}

} // namespace

std::string temporary_name() {
    // Start at a random number: a killed process, or one on another machine, may have had our process id.
    static std::atomic<unsigned> count = std::random_device()();
    return "~norvek" + std::to_string(getpid()) + "-" + std::to_string(++count) + ".tmp";
}

std::string temporary_beside(std::string_view name) {
    // Without a slash, npos + 1 wraps to 0 and the prefix is empty; "a/b.txt" gives "a/".
    return std::string(name.substr(0, name.rfind('/') + 1)) + temporary_name();
}

std::uint32_t make_copy(file_object& source, entry_name target, purpose why, const copy_progress& progress) {
    struct stat status;
    if (fstat(source.descriptor(), &status) != 0) return file_error(errno);
    const int flags = O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC;
    const mode_t mode = mode_without_list(source.descriptor(), status.st_mode);
    // O_EXCL fails if the name exists, so the unlinkat below only follows a creation by this call.
    unique_descriptor file(openat(target.folder, target.name, flags, mode));
    if (!file) return file_error(errno);
    file_object copy;
    std::uint32_t error = copy.open(std::move(file), {.access = access_write, .share = share_delete});
    if (error == no_error) error = fill_copy(source, status, copy, why, progress);
    if (error != no_error) unlinkat(target.folder, target.name, 0);
    return error;
}

std::uint32_t copy_link(entry_name from, entry_name to) {
    char target[PATH_MAX];
    const ssize_t length = readlinkat(from.folder, from.name, target, sizeof target);
    if (length < 0) return file_error(errno);
    // readlinkat cuts a long target silently and adds no terminator. A full buffer may be a cut
    // one, and has no room for the '\0'.
    if (length == sizeof target) return name_too_long;
    target[length] = '\0';
    return symlinkat(target, to.folder, to.name) == 0 ? no_error : file_error(errno);
}

} // namespace platform

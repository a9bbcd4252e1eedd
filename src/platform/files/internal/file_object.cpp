#include "platform/files/internal/file_object.h"

#include "platform/error.h"
#include "platform/files/internal/name_change.h"
#include "platform/internal/errno_table.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <filesystem>
#include <limits>
#include <string>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/uio.h>

namespace platform {
namespace {

file_use use_of(const open_options& how) {
    file_use use{.does = 0, .allows = how.share};
    if (how.access & any_read_access) use.does |= share_read;
    if (how.access & any_write_access) use.does |= share_write;
    if (how.flags & flag_delete_on_close) use.does |= share_delete;
    if (use.does == 0) use.allows = share_all; // attribute-only access conflicts with nothing
    return use;
}

// Reopens the file for direct I/O, bypassing the page cache. Not every file system supports that.
unique_descriptor open_direct(int file, std::uint32_t access) {
    const int flags = access_mode(access) | O_DIRECT | O_CLOEXEC;
    return unique_descriptor(::open(link_to(file).c_str(), flags));
}

// Deletes the file under its current name: it may have been moved since it was opened.
void delete_by_descriptor(int file) {
    std::error_code gone;
    const auto name = std::filesystem::read_symlink(link_to(file), gone);
    if (!gone && name_refers_to(file, AT_FDCWD, name.c_str(), AT_SYMLINK_NOFOLLOW)) unlink(name.c_str());
}

// The buffers of one preadv or pwritev call.
using iovec_array = std::array<iovec, IOV_MAX>;

int fill(iovec_array& parts, const page_list& memory, std::size_t offset) {
    std::size_t page = offset / memory.page_size;
    std::size_t skipped = offset % memory.page_size;
    const std::size_t count = std::min(parts.size(), memory.pages.size() - page);
    for (std::size_t i = 0; i < count; ++i, ++page, skipped = 0)
        parts[i] = {static_cast<char*>(memory.pages[page]) + skipped, memory.page_size - skipped};
    return static_cast<int>(count);
}

// Calls `move_some` until the whole page list is transferred, or a call fails or transfers nothing.
template <class Move>
transfer_result move_all(std::uint64_t position, const page_list& memory, Move move_some) {
    iovec_array parts;
    std::size_t moved = 0;
    while (moved < memory.size()) {
        const int count = fill(parts, memory, moved);
        const ssize_t more = move_some(parts.data(), count, static_cast<off_t>(position + moved));
        if (more < 0 && errno == EINTR) continue;
        if (more < 0) return {file_error(errno), moved};
        if (more == 0) break;
        moved += static_cast<std::size_t>(more);
    }
    return {no_error, moved};
}

off_t length_of(int file) {
    struct stat status;
    return fstat(file, &status) == 0 ? status.st_size : 0;
}

// Maps EFBIG to disk_full: FAT32 cannot hold a file of 4 GiB.
std::uint32_t growth_error(int errno_value) {
    return errno_value == EFBIG ? disk_full : file_error(errno_value);
}

// Reserves disk space between the two positions without changing the file's size. Returns 0 or an error code.
std::uint32_t reserve_space(int file, off_t from, off_t to) {
    while (fallocate(file, FALLOC_FL_KEEP_SIZE, from, to - from) != 0) {
        const int reason = errno;
        if (reason == EINTR) continue;
        if (reason == EOPNOTSUPP) {
            struct statvfs volume;
            if (fstatvfs(file, &volume) != 0) return file_error(errno);
            const bool is_room_known = volume.f_blocks != 0; // ramfs and some FUSE file systems report only 0
            const std::uint64_t room = volume.f_bavail * volume.f_frsize;
            return is_room_known && std::cmp_greater(to - from, room) ? disk_full : no_error;
        }
        // Some file systems keep a partial allocation until the file is truncated, even to its current size.
        struct stat status;
        if (fstat(file, &status) != 0 || ftruncate(file, status.st_size) != 0) return file_error(errno);
        return growth_error(reason);
    }
    return no_error;
}

// On a device it goes in steps: a stick's driver may fill the file with zeros, and serve nobody else during a
// call. A server would have to answer every step.
std::uint32_t lengthen(int file, off_t from, off_t to) {
    const off_t step = has_own_device(file) ? 1 << 20 : to - from;
    if (const std::uint32_t error = reserve_space(file, from, to)) return error;
    for (off_t size = from; size < to;) {
        size += std::min(step, to - size);
        if (ftruncate(file, size) == 0) continue;
        const std::uint32_t error = growth_error(errno);
        return ftruncate(file, from) == 0 ? error : file_error(errno);
    }
    return no_error;
}

std::uint32_t set_length(int file, std::uint64_t wanted) {
    if (std::cmp_greater(wanted, std::numeric_limits<off_t>::max())) return invalid_parameter;
    const auto size = static_cast<off_t>(wanted);
    if (const off_t old = length_of(file); size > old) return lengthen(file, old, size);
    return ftruncate(file, size) == 0 ? no_error : file_error(errno);
}

} // namespace

int access_mode(std::uint32_t access) {
    if (!(access & any_write_access)) return O_RDONLY;
    return access & any_read_access ? O_RDWR : O_WRONLY;
}

std::uint32_t file_object::open(unique_descriptor&& file, const open_options& how) {
    struct stat status;
    if (fstat(file.get(), &status) != 0) return file_error(errno);
    // Reading a pipe or a device could hang.
    const bool opens =
        S_ISREG(status.st_mode) || (S_ISDIR(status.st_mode) && how.flags & flag_open_directories);
    if (!opens) return access_denied;
    id_ = id_of(status);
    if (const std::uint32_t error = claim_.take(file.get(), id_, use_of(how))) return error;
    file_ = std::move(file);
    access_ = how.access;
    delete_on_close_ = how.flags & flag_delete_on_close;
    write_through_ = how.flags & (flag_unbuffered | flag_write_through);
    if (how.flags & flag_unbuffered && access_ & (any_read_access | any_write_access))
        direct_ = open_direct(file_.get(), access_);
    return no_error;
}

void file_object::on_close() {
    const auto alone = wait_for_transfers();
    closed_ = true;
    if (delete_on_close_) delete_by_descriptor(file_.get());
    claim_.release();
}

std::shared_lock<std::shared_mutex> file_object::join_transfers() {
    const std::scoped_lock turnstile(turnstile_);
    return std::shared_lock(transfers_);
}

std::unique_lock<std::shared_mutex> file_object::wait_for_transfers() {
    const std::scoped_lock turnstile(turnstile_);
    return std::unique_lock(transfers_);
}

transfer_result file_object::read(std::uint64_t position, const page_list& memory) {
    if (!(access_ & any_read_access)) return {access_denied, 0};
    const auto running = join_transfers();
    if (closed_) return {operation_aborted, 0};
    const transfer_result result = move_all(position, memory, [&](const iovec* parts, int count, off_t at) {
        if (direct_) {
            const ssize_t read = preadv(direct_.get(), parts, count, at);
            if (read >= 0 || errno != EINVAL) return read; // EINVAL: not aligned
        }
        return preadv(file_.get(), parts, count, at);
    });
    if (result.error == no_error && result.bytes == 0 && memory.size() != 0) return {end_of_file, 0};
    return result;
}

transfer_result file_object::write(std::uint64_t position, const page_list& memory) {
    if (!(access_ & any_write_access)) return {access_denied, 0};
    // Writing past the end grows the file, so reserve the gap as resize would.
    if (const std::uint32_t error = reserve(position)) return {error, 0};
    const auto running = join_transfers();
    if (closed_) return {operation_aborted, 0};
    bool cached = false;
    transfer_result result = move_all(position, memory, [&](const iovec* parts, int count, off_t at) {
        if (direct_) {
            const ssize_t written = pwritev(direct_.get(), parts, count, at);
            if (written >= 0 || errno != EINVAL) return written;
        }
        cached = true;
        return pwritev(file_.get(), parts, count, at);
    });
    if (result.error == no_error && result.bytes < memory.size()) result.error = io_device_error;
    // One sync for the whole page list; O_DSYNC would cost one for every IOV_MAX pages. A write-back error is
    // reported once per descriptor, so a direct write must not sync the other one and take it away.
    const int written_to = cached || !direct_ ? file_.get() : direct_.get();
    if (result.error == no_error && write_through_ && fdatasync(written_to) != 0)
        result.error = file_error(errno);
    return result;
}

// Holds no lock while it syncs: that can take many seconds, and touches no caller's memory.
std::uint32_t file_object::flush() {
    if (const auto running = join_transfers(); closed_) return operation_aborted;
    return flush_opened(file_.get());
}

std::uint32_t file_object::resize(std::uint64_t size) {
    if (!(access_ & any_write_access)) return access_denied;
    const auto alone = wait_for_transfers();
    return closed_ ? operation_aborted : set_length(file_.get(), size);
}

std::uint32_t file_object::reserve(std::uint64_t size) {
    if (!(access_ & any_write_access)) return access_denied;
    if (std::cmp_less_equal(size, length_of(file_.get()))) return no_error;
    if (std::cmp_greater(size, std::numeric_limits<off_t>::max())) return invalid_parameter;
    const auto alone = wait_for_transfers();
    if (closed_) return operation_aborted;
    const off_t from = length_of(file_.get()), to = static_cast<off_t>(size);
    return from < to ? reserve_space(file_.get(), from, to) : no_error;
}

} // namespace platform

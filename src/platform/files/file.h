// Opening, reading and writing files, and moving, copying and deleting them by path.
#pragma once

#include "platform/files/file_info.h"
#include "platform/handle.h"

#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

namespace platform {

// The requested access. These numbers are passed through interfaces, so their values are fixed.
enum file_access : std::uint32_t {
    access_read_data = 0x1,
    access_write_data = 0x2,
    access_write_attributes = 0x100, // like 0, never conflicts with a share mode
    access_write = 0x40000000,
    access_read = 0x80000000,
};

// What other handles may do while the file is open. Between processes it is enforced only for writers: one
// that does not share writing blocks other writers, deleting and moving.
enum file_share : std::uint32_t {
    share_none = 0,
    share_read = 1,
    share_write = 2,
    share_delete = 4, // also allows moving
    share_all = 7,
};

enum file_disposition : std::uint32_t {
    create_new = 1,        // fails with file_exists if the file exists
    create_always = 2,     // truncates an existing file
    open_existing = 3,     // fails with file_not_found if the file is missing
    open_always = 4,       // creates a missing file
    truncate_existing = 5, // truncates an existing file, never creates one
};

// These flags are or-ed with the attributes of file_info.h. Other bits are accepted and ignored.
enum file_flag : std::uint32_t {
    flag_open_directories = 0x02000000, // without it, opening a folder fails with access_denied
    flag_delete_on_close = 0x04000000,
    flag_unbuffered = 0x20000000,    // a hint for transfers; a completed write is on the disk
    flag_write_through = 0x80000000, // a completed write is on the disk
};

struct open_options {
    std::uint32_t access = access_read;
    std::uint32_t share = share_none;
    std::uint32_t disposition = open_existing;
    std::uint32_t flags = 0;
};

// Opens or creates a file. Returns an empty handle on failure; a conflict of share modes, in either
// direction, fails with sharing_violation and leaves the file unchanged. On success, sets the last error to
// already_exists if create_always or open_always found an existing file, and to 0 otherwise.
unique_handle open_file(const path_argument& path, const open_options& how = {});

// A scatter/gather buffer: pages of equal size, in file order.
struct page_list {
    std::span<void* const> pages;
    std::size_t page_size;

    std::size_t size() const { return pages.size() * page_size; }
};

// Reads until the buffer is full or the file ends. Returns the number of bytes read, 0 at or past the end.
std::optional<std::size_t> read_at(handle file, std::uint64_t position, void* buffer, std::size_t size);
std::optional<std::size_t> read_at(handle file, std::uint64_t position, const page_list& memory);

// Writes all the bytes. Returns false if it cannot.
bool write_at(handle file, std::uint64_t position, const void* data, std::size_t size);
bool write_at(handle file, std::uint64_t position, const page_list& memory);

// Blocks until everything written to the file so far is on the disk, if the file system can do that.
bool flush(handle file);

// Begins to write a part of the file to the disk, so that many files can share the work of a flush.
void begin_flush(handle file, std::uint64_t position, std::size_t size);

// Sets the file's size. Growing reserves the space, so a full disk fails here (disk_full) and not at a later
// write. On failure the file keeps its old size.
bool resize(handle file, std::uint64_t size);

// Reserves the space that the file needs to grow to this size, but leaves its size as it is: some file
// systems fill what a file grows by with zeros, which takes minutes on a stick. Where nothing can be
// reserved, it only compares with the volume's free space.
bool reserve(handle file, std::uint64_t size);

std::optional<file_info> get_file_info(handle file);

// Sets the times that are given; the creation time is unchanged.
bool set_file_times(handle file, std::optional<file_time> accessed, std::optional<file_time> written);

// With `fail_in_same_case`, a name that differs only in case does not count as existing, and stays beside it.
enum class if_exists { fail, replace, fail_in_same_case };

// Moves a file or a folder; a link is moved itself, not its target. Unless `target` is replace, an existing
// target fails with already_exists; a folder is never replaced. Across volumes a file is copied, verified and
// only then deleted, and a folder fails with not_same_device. Replacing a file with another of its own names,
// or with a link to it, fails with sharing_violation.
bool move_file(const path_argument& from, const path_argument& to, if_exists target = if_exists::fail);

// Called periodically with the progress of a copy. Returns false to cancel it.
using copy_progress = std::function<bool(std::uint64_t copied, std::uint64_t size)>;

// Copies a file's content and last-write time. The copy gets its name only when it is complete and flushed to
// disk, so a failure or a cancellation (request_aborted) leaves nothing behind and an existing target intact.
// Without `replace`, an existing target fails with file_exists. Copying a file onto itself fails with
// sharing_violation: a caller that then deleted the source would lose the file.
bool copy_file(const path_argument& from, const path_argument& to, if_exists target = if_exists::fail,
               const copy_progress& progress = {});

// Creates a symbolic link to a file or folder. It replaces a file or link that has its name.
bool create_link(std::string_view path, std::string_view target);

// Deletes a file, or a symbolic link itself. Fails with access_denied for a folder.
bool delete_file(const path_argument& path);

// Returns true if any program has the file open for writing. Returns false if that cannot be determined:
// without permission to read the file, for one of another user, and on a network file system.
bool is_open_for_writing(const path_argument& path);
// The same for a file that the caller has open for reading only.
bool is_open_for_writing(handle file);

// Flushes the folder that holds the path. What was created, moved or deleted there then survives a power cut.
// Returns true without that if it may not be listed: nobody can flush it then, and most file systems flush a
// file's name with the file.
bool flush_folder_of(const path_argument& path);

} // namespace platform

// Files: opening, reading and writing them; moving, copying and deleting them by name.
#pragma once

#include "platform/files/file_info.h"
#include "platform/handle.h"

#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

namespace platform {

// How a file is opened. Callers hand these numbers on through interfaces, so their values are fixed.
enum file_access : std::uint32_t {
    access_read_data = 0x1,
    access_write_data = 0x2,
    access_write_attributes = 0x100, // neither this nor 0 meets any share mode
    access_write = 0x40000000,
    access_read = 0x80000000,
};

// What others may do with the file meanwhile. Between processes this holds only against writers: one that
// does not share writing keeps out other writers, deleting and moving.
enum file_share : std::uint32_t {
    share_none = 0,
    share_read = 1,
    share_write = 2,
    share_delete = 4, // moving it, too
    share_all = 7,
};

enum file_disposition : std::uint32_t {
    create_new = 1,        // an existing file is an error: file_exists
    create_always = 2,     // an existing file is emptied
    open_existing = 3,     // a missing file is an error: file_not_found
    open_always = 4,       // makes a missing file
    truncate_existing = 5, // empties an existing file, and makes none
};

// These stand in one number with the attributes of file_info.h. Others are accepted and mean nothing here.
enum file_flag : std::uint32_t {
    flag_open_directories = 0x02000000, // otherwise a folder is an error: access_denied
    flag_delete_on_close = 0x04000000,
    flag_unbuffered = 0x20000000, // a hint for transfers; what it writes is on the disk when the write ends
    flag_write_through = 0x80000000, // the same, without the hint
};

struct open_options {
    std::uint32_t access = access_read;
    std::uint32_t share = share_none;
    std::uint32_t disposition = open_existing;
    std::uint32_t flags = 0;
};

// The last error after a success is already_exists when create_always or open_always found the file, else 0.
// A share mode that stands in the way, the file's or ours, is a sharing_violation, and leaves the file alone.
unique_handle open_file(std::string_view path, const open_options& how = {});

// The memory of a transfer: pages of one size, in the order of the file.
struct page_list {
    std::span<void* const> pages;
    std::size_t page_size;

    std::size_t size() const { return pages.size() * page_size; }
};

// Reads until the memory is full or the file ends, and returns the bytes read: 0 at or behind the end.
std::optional<std::size_t> read_at(handle file, std::uint64_t position, void* buffer, std::size_t size);
std::optional<std::size_t> read_at(handle file, std::uint64_t position, const page_list& memory);

// Writes everything or fails.
bool write_at(handle file, std::uint64_t position, const void* data, std::size_t size);
bool write_at(handle file, std::uint64_t position, const page_list& memory);

// Everything written so far is on the disk when this returns.
bool flush(handle file);

// Growing a file reserves its space, so that a full disk shows here (disk_full) and not at a later write.
// When that fails the file has its old length.
bool resize(handle file, std::uint64_t size);

std::optional<file_info> get_file_info(handle file);

// Sets what is given; the time of creation stays.
bool set_file_times(handle file, std::optional<file_time> accessed, std::optional<file_time> written);

// Of the attributes only attribute_read_only can be set or cleared.
bool set_attributes(std::string_view path, std::uint32_t attributes);

enum class if_exists { fail, replace };

// Moves a file or a folder. An existing target is already_exists, and a folder is never replaced. On the way
// to another volume a file is copied, checked and only then deleted; a folder is an error: not_same_device.
// A link moves as it is, not what it leads to. Neither one name of a file nor a link to it replaces another
// name of the file (sharing_violation).
bool move_file(std::string_view from, std::string_view to, if_exists target = if_exists::fail);

// Told now and then how far a copy has come; false ends it.
using copy_progress = std::function<bool(std::uint64_t copied, std::uint64_t size)>;

// Copies the content and the time of the last write. The copy gets its name when it is whole and on the disk:
// one that fails or is ended by its progress function (request_aborted) leaves nothing new behind, and an
// existing target whole. Without `replace` an existing target is file_exists. A file is not copied onto
// itself (sharing_violation): who then deletes the source would be left with nothing.
bool copy_file(std::string_view from, std::string_view to, if_exists target = if_exists::fail,
               const copy_progress& progress = {});

// Deletes a file, or a symbolic link itself. A folder is an error: access_denied.
bool delete_file(std::string_view path);

} // namespace platform

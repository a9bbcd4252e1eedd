// Positional reads and writes of local files through handles.
#pragma once

#include "platform/files/file.h"
#include "sync_engine/base/files/file_util.h"

#include <cstdint>

namespace halvesta {

using scoped_handle = platform::unique_handle;

namespace file_util {

// Other handles may do whatever the deny_ flags do not forbid.
enum open_flags : std::uint32_t {
    // Give one of these; if there are several, the later one wins.
    open_if_exists = 0x0001,
    create_if_absent = 0x0002, // fails with open_exists if the file exists
    open_or_create = 0x0004,
    create_or_replace = 0x0008,
    truncate_existing = 0x1000,

    access_read = 0x0010,
    access_write = 0x0020,
    access_write_attributes = 0x2000,
    deny_read = 0x0040,
    deny_write = 0x0080,
    deny_delete = 0x4000,
    delete_when_closed = 0x0800,

    // Accepted and ignored.
    overlapped_io = 0x0100,
    temporary_hint = 0x0200,
    hidden_file = 0x0400,
};

enum open_error : std::int32_t {
    open_ok = 0,
    open_failed = -1, // for any other reason
    open_in_use = -2,
    open_exists = -3,
    open_not_found = -4,
    open_access_denied = -5,
};

// Opens or creates a file. `created` is set to whether the file is new, but only if the flags allow creating
// one. Without one of the first group of flags, nothing is opened and neither out argument is written.
scoped_handle open_file(const platform::path_argument& path, std::uint32_t flags, bool* created = nullptr,
                        std::int32_t* error = nullptr);
inline scoped_handle open_file(const file_path& path, std::uint32_t flags, bool* created = nullptr,
                               std::int32_t* error = nullptr) {
    return open_file(path.utf8(), flags, created, error);
}
inline bool close_file(platform::handle file) {
    return platform::close(file);
}

// Each returns the number of bytes transferred, which is short only at the end of the file, or -1 on failure.
std::int32_t read_file_at(platform::handle file, std::uint64_t offset, void* buffer, std::uint32_t size);
std::int32_t write_file_at(platform::handle file, std::uint64_t offset, const void* data, std::uint32_t size);

inline bool set_file_length(platform::handle file, std::uint64_t length) {
    return platform::resize(file, length);
}
inline bool flush_file(platform::handle file) {
    return platform::flush(file);
}
bool set_handle_times(platform::handle file, time_value last_accessed, time_value last_modified);
bool get_file_info_by_handle(platform::handle file, file_info& info);

} // namespace file_util
} // namespace halvesta

// Files that are read and written as a whole. New content goes into a temporary file, "~NAME.tmp", which is
// flushed and then renamed. So readers, a crash and a full disk all find either the old content or the new.
#pragma once

#include "platform/handle.h"

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

// A temporary file's name is this many bytes longer than that of its file.
inline constexpr std::size_t temporary_name_overhead = 5;

// Returns the file's content, or nullopt with the reason in last_error().
std::optional<std::string> read_whole_file(std::string_view path);

// Creates or replaces a file that is not kept open; concurrent writers are serialised. A new file is
// accessible to its owner only. The folder must exist.
bool write_whole_file(std::string_view path, std::string_view content);

// Replaces a file's content by what `change` makes of it, and leaves the file alone if that is the same. A
// missing file counts as empty; one that cannot be read is never replaced.
bool change_whole_file(std::string_view path,
                       const std::function<std::string(const std::string& content)>& change);

// Whether a new file is on the disk when the call returns. Otherwise a power cut soon afterwards may leave it
// cut or empty, or take it away.
enum class flushing { now, left_to_system };

// The next two are for a file that its only writer keeps open, for reading and writing with share_read. No
// other caller, in this process or another, can ever open it for writing, move it or delete it
// (sharing_violation). The file is accessible to its owner only. When they succeed, its content and its name
// are on the disk, unless that is left to the system.

// Creates the file with its content and returns it open. An existing file is an error: file_exists.
unique_handle create_whole_file(std::string_view path, std::string_view content,
                                flushing flush = flushing::now);
// Replaces the content of the file that is open as `file`. The handle changes; it stays valid after a
// failure.
bool replace_whole_file(unique_handle& file, std::string_view path, std::string_view content);

// Deletes a file like delete_file, and also a temporary file that a crash left, even if the file itself is
// missing.
bool delete_whole_file(std::string_view path);

} // namespace platform

// Times and attributes between Linux and the system. For this layer's own sources only.
#pragma once

#include "platform/files/file_info.h"

#include <ctime>
#include <string_view>
#include <sys/stat.h>

namespace platform {

inline constexpr unsigned wanted_status = STATX_BASIC_STATS | STATX_BTIME;

file_time to_file_time(const statx_timestamp& time);
timespec to_timespec(file_time time);

// `name` is the file's name or path: it decides whether the file counts as hidden.
file_info to_file_info(const struct ::statx& status, std::string_view name);

// The same, but of what a link leads to when the status is that of a link.
file_info follow_link(int folder, const char* name, const struct ::statx& status);

// Of a name in an open folder, or of a path after AT_FDCWD. errno tells why there is nothing.
std::optional<file_info> read_file_info(int folder, const char* name);

} // namespace platform

// Converting times and attributes between Linux and the system. Private to the platform layer.
#pragma once

#include "platform/files/file_info.h"

#include <ctime>
#include <string_view>
#include <sys/stat.h>

namespace platform {

inline constexpr unsigned wanted_status = STATX_BASIC_STATS | STATX_BTIME;

file_time to_file_time(const statx_timestamp& time);
timespec to_timespec(file_time time);

// Converts a status. `name`, the file's name or path, decides whether it counts as hidden.
file_info to_file_info(const struct ::statx& status, std::string_view name);

// Converts a status like to_file_info, but describes the target if it is a link's.
file_info follow_link(int folder, const char* name, const struct ::statx& status);

// Returns the info of a name in an open folder, or of a path with AT_FDCWD; nullopt with errno set on
// failure.
std::optional<file_info> read_file_info(int folder, const char* name);

} // namespace platform

// How the failure of a download's files is explained to the user.
#pragma once

#include "download/tasks/records/connect_info.h"
#include "download/tasks/records/error_info.h"

#include <string>
#include <string_view>

namespace ferrant {

// Writes the system's text for the error to the channel, if it has one.
void report_system_error(const task_event_channel& channel, std::uint32_t error);

// Returns the task's error for a file of this size that could not be created or resized on this file system.
task_error creation_error(std::uint32_t error, std::uint64_t size, std::string_view file_system);

// Explains on the channel why the file at `path` could not get its size. Returns the task's error.
task_error report_creation_error(const task_event_channel& channel, std::uint32_t error, std::uint64_t size,
                                 const std::string& path);

} // namespace ferrant

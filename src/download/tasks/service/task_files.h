// The files that a task has left behind, as the download service shows them to its clients. A path is that of
// the finished file. Any thread may call.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace ferrant {

// Returns the path that the files of a download to `path` are named after: another one if its name is too
// long for that. Returns nothing if there is no progress file, or it belongs to another long name.
std::optional<std::string> find_task_files(std::string_view path);

// These take a path that find_task_files has returned. They throw a std::runtime_error if the progress file
// cannot be read or written.

struct task_urls {
    std::string url;
    std::string referrer;
};

// Deletes the progress file and the data. Returns false if that fails.
bool delete_known_task_files(const std::string& path);
task_urls read_task_urls(const std::string& path);
void write_task_urls(const std::string& path, task_urls urls);

} // namespace ferrant

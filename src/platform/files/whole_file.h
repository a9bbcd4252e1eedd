// Reading and writing files as a whole.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

std::optional<std::string> read_whole_file(std::string_view path);

// Replaces the file atomically: a concurrent reader, a crash or a full disk finds the old content or the new
// one. A new file is accessible only to its owner; the folder must exist. Returns false on failure.
bool write_whole_file(std::string_view path, std::string_view content);

} // namespace platform

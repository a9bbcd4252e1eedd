// Files that are read and written as a whole.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

std::optional<std::string> read_whole_file(std::string_view path);

// Whoever reads, and whatever ends the process or fills the disk, finds the old content or the new one. A new
// file is for its maker alone; the folder must be there.
bool write_whole_file(std::string_view path, std::string_view content);

} // namespace platform

// Where a path leads when the links on its way are followed.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// Returns the path without links, and with its names as they are spelled on the disk. Names at its end that
// do not exist stay as they are. Returns nullopt if the system has no such path.
std::optional<std::string> resolve_links(std::string_view path);

// Returns true if the path leads to the folder itself or into it, through whatever links and mounts.
bool is_within(std::string_view path, std::string_view folder);

} // namespace platform

// Looking up names on the disk, ignoring the case of A to Z. Private to the platform layer.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// Orders names for listings and look-ups: by their lower case, then byte by byte. Of several names that
// differ only in case, the system sees the first in this order.
bool comes_before(std::string_view a, std::string_view b);

// Returns the first name in a folder that equals `name` ignoring case. The folder is given as for openat; an
// empty path means the descriptor itself. Returns nullopt with errno set if there is no match (ENOENT), if
// the folder was just renamed or deleted (EAGAIN), or on another error. On a local volume, a file is never
// missed because its name changes in case at that moment. Where it may be, no match means ENODATA.
std::optional<std::string> find_ignoring_case(int folder, const std::string& path, std::string_view name);

} // namespace platform

// Names on the disk, found without regard to the case of A to Z. For this layer's own sources only.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// The order of names in listings and look-ups: as lower case, then byte by byte. Of several names that differ
// only in case, the first in this order is the one that the system sees.
bool comes_before(std::string_view a, std::string_view b);

// The first name in a folder that equals the one asked for but for its case. The folder is given as openat
// takes it; an empty path means the descriptor itself. Nothing, with errno set, when there is none (ENOENT),
// when the folder was renamed or deleted just now (EAGAIN), or when that cannot be told.
std::optional<std::string> find_in_any_case(int folder, const std::string& path, std::string_view name);

} // namespace platform

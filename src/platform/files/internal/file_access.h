// Permissions of files that are being copied or replaced. Private to the platform layer.
#pragma once

#include <string>
#include <sys/types.h>

namespace platform {

// Does what copy_permissions does, with native paths. Returns false with errno set on failure.
bool copy_access(const std::string& from, const std::string& to);

// Returns the permission bits of an open file or folder without what its access control list gives to others.
// Its mode shows that as permissions of the group.
mode_t mode_without_list(int file, mode_t mode);

} // namespace platform

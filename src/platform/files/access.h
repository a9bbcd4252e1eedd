// Permissions of files and folders.
#pragma once

#include <string_view>

namespace platform {

// Gives every user full access to the file or folder, and to whatever is later created inside it. Returns
// false, with nothing changed, on failure.
bool grant_full_access(std::string_view path);

// Takes all permissions on the file or folder from everybody but its owner. What is later created in the
// folder gets neither its group nor an access control list. Returns false on failure.
bool restrict_to_owner(std::string_view path);

// Gives a file the permission bits of another: who may read, write and execute it. Returns false on failure.
bool copy_permissions(std::string_view from, std::string_view to);

} // namespace platform

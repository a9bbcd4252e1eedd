// Permissions of files and folders.
#pragma once

#include "platform/files/path.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace platform {

// Gives every user full access to the file or folder, and to whatever is later created inside it. Returns
// false, with nothing changed, on failure.
bool grant_full_access(std::string_view path);

// Takes all permissions on the file or folder from everybody but its owner. What is later created in the
// folder gets neither its group nor an access control list. Returns false on failure.
bool restrict_to_owner(const path_argument& path);

// Returns true if this is a folder, and no link to one, that belongs to this user or, if the path asks for
// the user's folders, to the owner of its trusted part. Fails with access_denied if it is somebody else's or
// no folder.
bool is_own_folder(const path_argument& path);

// Returns the same, and takes all permissions on such a folder from everybody but its owner, where the file
// system has any.
bool close_own_folder(const path_argument& path);

// Gives a file or folder the group of another and its permissions, with its access control list. Nobody gets
// more than before: where the list or the group cannot be kept, their rights go to nobody else, and a program
// does not keep the right to run as its owner. Returns false on failure.
bool copy_permissions(const path_argument& from, const path_argument& to);

// Gives a file the group and the permissions that a copy of it in the same folder would get. Returns false on
// failure, and if the file has other names: they may be the user's, and have the same permissions.
bool reset_permissions(const path_argument& path);

// The permission bits with which programs create a file.
inline constexpr std::uint32_t new_file_mode = 0666;

// Returns the permission bits with which programs create a copy of the file.
std::optional<std::uint32_t> get_copy_mode(const path_argument& path);

// Gives a file what it lacks because it was not created in this folder: the group and the access control list
// that the folder passes on to a file with this mode. Returns false on failure.
bool inherit_permissions(const path_argument& folder, const path_argument& file, std::uint32_t mode);

} // namespace platform

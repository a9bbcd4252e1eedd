// Paths. Everywhere above this layer they look like C:\Norvek\a.txt: `C:` is the user's home folder and `Z:`
// the root of the file system. Names are found as written first, and then in any case of A to Z.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// The path from its drive on, without "." and "..", its separators all `\`. A relative one starts in the
// current folder. Nothing is looked up.
std::optional<std::string> full_path(std::string_view path);

// The path as Linux knows it, for libraries that open files themselves. The file need not exist, its folder
// must.
std::optional<std::string> native_path(std::string_view path);

// The way back. Nothing for a name that cannot be expressed here: one with a backslash in it, or no valid
// UTF-8.
std::optional<std::string> from_native_path(std::string_view native);

enum class known_folder {
    user_data,   // application data of this user
    common_data, // application data that on other systems all users share; it is this user's own, too
    temporary,
    current,
};

// The folder's path, without a separator at its end unless it is a root. Folders of application data are made
// when they are missing, for their owner alone.
std::optional<std::string> find_folder(known_folder which);

} // namespace platform

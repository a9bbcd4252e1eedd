// Paths. Above this layer they look like C:\Norvek\a.txt: `C:` is the user's home folder and `Z:` the root of
// the file system. A name is looked up as written first, then ignoring the case of A to Z.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// Returns the absolute path, with its drive, without "." and "..", and with `\` as the only separator. A
// relative path is resolved against the current folder. The disk is not accessed.
std::optional<std::string> full_path(std::string_view path);

// Returns the Linux path, for libraries that open files themselves. The file need not exist, but its folder
// must.
std::optional<std::string> native_path(std::string_view path);

// Returns the absolute Linux path, for showing it. Nothing is looked up, so names keep the caller's case.
std::optional<std::string> to_native_text(std::string_view path);

// Converts a Linux path to the system's form. Returns nullopt if a name has a backslash or invalid UTF-8.
std::optional<std::string> from_native_path(std::string_view native);

enum class known_folder {
    user_data,    // application data of this user
    common_data,  // application data that other systems share between users; here it is per user too
    desktop_data, // what programs add to this user's desktop
    temporary,
    current,
};

// Returns the folder's path, without a trailing separator unless it is a root. Missing application data
// folders are created, accessible only to their owner.
std::optional<std::string> find_folder(known_folder which);

} // namespace platform

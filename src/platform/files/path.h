// Paths. Above this layer they look like C:\Norvek\a.txt: `C:` is the user's home folder and `Z:` the root of
// the file system. A name is looked up as written first, then ignoring the case of A to Z.
#pragma once

#include <concepts>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace platform {

// Whose the folders are that a path leads through.
enum class owned_by { anybody, user };

// A path as an argument, and how much of it may lead through links. A plain path converts to one that may do
// so everywhere.
//
// Where others can change folders, they could put a link in the place of one and so lead a call to files of
// the user's own. A look beforehand does not help: the link may come right after it. So give the part of the
// path that is trusted. Below it no link is followed, also if the last name is one; a link on the way fails
// with name_unresolvable, which does not mean that anything is missing.
//
// Where others can exchange the folders below the trusted one, but what lies there is the user's alone, also
// ask that each folder on the way belongs to the user or to the trusted one's owner. Another's fails with
// access_denied, unless the last one is closed to all but the user.
class path_argument {
public:
    template <std::convertible_to<std::string_view> Text>
    path_argument(const Text& path) : text_(std::string_view(path)) {}
    // The first `trusted` bytes are a folder's path.
    path_argument(std::string path, std::size_t trusted, owned_by folders = owned_by::anybody)
        : text_(std::move(path)), trusted_(trusted), folders_(folders) {}

    const std::string& text() const { return text_; }
    bool may_follow_links() const { return trusted_ >= text_.size(); }
    std::string_view trusted() const { return std::string_view(text_).substr(0, trusted_); }
    owned_by folders() const { return folders_; }

private:
    std::string text_;
    std::size_t trusted_ = std::string::npos;
    owned_by folders_ = owned_by::anybody;
};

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

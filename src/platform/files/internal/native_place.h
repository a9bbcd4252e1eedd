// Resolving the system's paths to Linux files. Private to the platform layer.
#pragma once

#include "platform/files/path.h"
#include "platform/internal/descriptor.h"

#include <fcntl.h>
#include <optional>
#include <string>
#include <string_view>
#include <sys/stat.h>

namespace platform {

// A resolved path: an existing file or folder, or an unused name in an existing folder. It is a folder
// descriptor plus a name, as for openat, because the whole path may exceed the kernel's limit. Where the path
// leads through folders that are not trusted, it is the parent folder itself and a single name, so nothing
// can lead astray what is done there.
//
//     const auto place = locate(path);
//     if (!place) return false;
//     if (mkdirat(place->folder(), place->name(), 0777) != 0) return fail_with_file_error();
class native_place {
public:
    int folder() const { return folder_ ? folder_.get() : AT_FDCWD; }
    const char* name() const { return name_.c_str(); }

    bool exists() const { return exists_; }
    const struct ::statx& status() const { return status_; } // if it exists; links are not followed

    // Returns the name with its last component as the caller wrote it, which differs from name() if the file
    // was found in another case.
    const char* written_name() const { return written_name_.empty() ? name() : written_name_.c_str(); }

    // Returns true if both are the same file, possibly under two names.
    bool is_same_file(const native_place& other) const;
    // Returns true if both are the same directory entry, through whatever path and in whatever case. A move
    // between them is allowed, and renames name() to written_name().
    bool is_same_entry(const native_place& other) const;

    // Returns true for a folder of this user that nobody else may enter, and that passes on no group.
    bool is_private_folder() const;
    // Returns true if an open folder belongs to this user or, if the path asks for the user's folders, to the
    // owner of its trusted part. Otherwise errno is EACCES.
    bool belongs_to_user(int folder);

    // Both return an empty descriptor with errno set on failure. The file itself is opened as by openat; a
    // link is followed only if the path may lead through links.
    unique_descriptor open(int flags, mode_t mode = 0) const;
    unique_descriptor open_parent(int flags = O_PATH) const;

private:
    friend std::optional<native_place> locate(const path_argument& path);

    bool enter_path(std::string path);
    bool enter_parent(std::string_view path, owned_by folders);
    bool enter_below(std::string trusted, std::string_view path, owned_by folders);
    bool enter_folder();
    bool look_up();

    unique_descriptor folder_;
    std::string name_;
    std::string written_name_;
    bool exists_ = false;
    int link_flags_ = 0;                         // O_NOFOLLOW unless links may be followed
    std::string trusted_;                        // the folder whose owner counts as the user, or empty
    uid_t other_owner_ = static_cast<uid_t>(-1); // whose folders count as the user's, too
    struct ::statx status_{};
};

// Resolves a path. Returns nullopt on failure, with path_not_found if the parent folder is missing.
std::optional<native_place> locate(const path_argument& path);

inline std::string_view last_name(std::string_view path) {
    return path.substr(path.rfind('/') + 1);
}

} // namespace platform

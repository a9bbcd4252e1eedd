// The real files behind our paths. For this layer's own sources only.
#pragma once

#include "platform/internal/descriptor.h"

#include <fcntl.h>
#include <optional>
#include <string>
#include <string_view>
#include <sys/stat.h>

namespace platform {

// Where a path leads: an existing file or folder, or the free place for one in a folder that exists. It is
// given as the calls that end in "at" take it, because a path may be longer than the kernel allows in one
// piece:
//
//     const auto place = locate(path);
//     if (!place) return false;
//     if (mkdirat(place->folder(), place->name(), 0777) != 0) return fail_with_file_error();
class native_place {
public:
    int folder() const { return folder_ ? folder_.get() : AT_FDCWD; }
    const char* name() const { return name_.c_str(); }

    bool exists() const { return exists_; }
    const struct ::statx& status() const { return status_; } // of an existing one; links are not followed

    // The name with its last part as the caller wrote it, which differs from `name` when the file was found
    // in another case.
    const char* written_name() const { return written_name_.empty() ? name() : written_name_.c_str(); }

    // Whether both are one file, maybe under two names.
    bool is_same_file(const native_place& other) const;
    // Whether both are one name of one file, whatever leads there and in whatever case it is written: a move
    // between them goes through, from `name` to `written_name`.
    bool is_same_entry(const native_place& other) const;

    // The folder that the last name stands in. Nothing, with errno set, when it cannot be opened.
    unique_descriptor open_above(int flags = O_PATH) const;

private:
    friend std::optional<native_place> locate(std::string_view path);

    unique_descriptor folder_;
    std::string name_;
    std::string written_name_;
    bool exists_ = false;
    struct ::statx status_ {};
};

// Nothing, with path_not_found as the last error, when the folder above is missing.
std::optional<native_place> locate(std::string_view path);

inline std::string_view last_name(std::string_view path) {
    return path.substr(path.rfind('/') + 1);
}

// The text alone, from the root of the file system on, with every name as the caller wrote it.
std::optional<std::string> to_native_text(std::string_view path);

} // namespace platform

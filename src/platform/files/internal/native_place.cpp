#include "platform/files/internal/native_place.h"

#include "platform/files/internal/file_status.h"
#include "platform/files/internal/folded_names.h"
#include "platform/files/path.h"
#include "platform/internal/errno_table.h"

#include <algorithm>
#include <cerrno>
#include <climits>

namespace platform {
namespace {

// The longest path passed to the kernel at once; leaves room for a /proc/self/fd prefix.
constexpr std::size_t max_piece = PATH_MAX - 64;

bool read_status(int folder, const std::string& name, struct ::statx& status) {
    return statx(folder, name.c_str(), AT_SYMLINK_NOFOLLOW, wanted_status, &status) == 0;
}

// Returns true if the first `length` bytes of the path name something that exists. Any error but ENOENT
// counts as existing: the later call will report it.
bool prefix_exists(int folder, std::string& path, std::size_t length) {
    if (length == 0) return true;
    const char behind = std::exchange(path[length], '\0');
    const bool exists = faccessat(folder, path.c_str(), F_OK, 0) == 0 || errno != ENOENT;
    path[length] = behind;
    return exists;
}

// Returns false with the errno for a missing parent folder, as opposed to a missing file.
bool fail_with_missing_parent() {
    errno = ENOTDIR;
    return false;
}

// Corrects the case of a path's components to their spelling on the disk. The last component need not exist.
// Returns false with errno set if a parent folder is missing or a look-up fails.
bool correct_case(int folder, std::string& path) {
    // Find the longest prefix that exists.
    std::size_t end = path.size();
    do {
        const std::size_t before = path.rfind('/', end - 1);
        end = before == path.npos ? 0 : before;
    } while (!prefix_exists(folder, path, end));

    // Resolve the rest one component at a time. The first is known to be missing as written.
    for (bool missing = true; end < path.size(); missing = false) {
        const std::size_t begin = path[end] == '/' ? end + 1 : end;
        const std::size_t next = std::min(path.find('/', begin), path.size());
        if (missing || !prefix_exists(folder, path, next)) {
            const std::string_view name = std::string_view(path).substr(begin, next - begin);
            const auto spelled = find_ignoring_case(folder, path.substr(0, begin), name);
            if (!spelled && errno != ENOENT) return false;
            if (!spelled) return next == path.size() || fail_with_missing_parent();
            path.replace(begin, name.size(), *spelled); // the same length: only A to Z differ
            if (next < path.size() && !prefix_exists(folder, path, next))
                return fail_with_missing_parent(); // a dangling link
        }
        end = next;
    }
    return true;
}

// Opens the folder named by the first part of a long path, and leaves the remainder in `path`.
bool enter(unique_descriptor& folder, std::string& path) {
    const int from = folder ? folder.get() : AT_FDCWD;
    const std::size_t cut = path.rfind('/', max_piece);
    std::string first = path.substr(0, cut);
    const auto open_first = [&] {
        return unique_descriptor(openat(from, first.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    };
    unique_descriptor entered = open_first();
    if (!entered && errno == ENOENT) {
        if (!correct_case(from, first)) return fail_with_file_error();
        entered = open_first();
    }
    if (!entered) {
        if (errno == ENOENT) fail_with_missing_parent();
        return fail_with_file_error();
    }
    folder = std::move(entered);
    path.erase(0, cut + 1);
    return true;
}

} // namespace

bool native_place::is_same_file(const native_place& other) const {
    return exists_ && other.exists_ && status_.stx_ino == other.status_.stx_ino &&
           status_.stx_dev_major == other.status_.stx_dev_major &&
           status_.stx_dev_minor == other.status_.stx_dev_minor;
}

bool native_place::is_same_entry(const native_place& other) const {
    if (!is_same_file(other)) return false;
    const bool has_one_name = status_.stx_nlink == 1 || S_ISDIR(status_.stx_mode);
    return has_one_name || name_ == other.name_;
}

unique_descriptor native_place::open_parent(int flags) const {
    const std::string above = name_.substr(0, name_.rfind('/') + 1);
    return unique_descriptor(openat(folder(), above.empty() ? "." : above.c_str(), flags | O_CLOEXEC));
}

std::optional<native_place> locate(std::string_view path) {
    auto text = to_native_text(path);
    if (!text) return std::nullopt;
    native_place place;
    place.name_ = std::move(*text);
    while (place.name_.size() > max_piece)
        if (!enter(place.folder_, place.name_)) return std::nullopt;

    place.exists_ = read_status(place.folder(), place.name_, place.status_);
    if (!place.exists_ && errno == ENOENT) {
        const std::string written = place.name_;
        std::string before;
        bool has_folder = false;
        // The case of a component may be changed concurrently. So the file counts as missing only if two
        // attempts agree on the same path, or the first attempt agrees with the path as written.
        for (int tries = 0; tries < 8; ++tries) {
            before = std::exchange(place.name_, written);
            has_folder = correct_case(place.folder(), place.name_);
            place.exists_ = has_folder && read_status(place.folder(), place.name_, place.status_);
            if (place.exists_ || (errno != EAGAIN && place.name_ == before)) break;
        }
        if (!has_folder) {
            fail_with_file_error();
            return std::nullopt;
        }
        if (place.name_ != written) {
            const std::size_t last = written.rfind('/') + 1;
            place.written_name_ = place.name_.substr(0, last) + written.substr(last);
        }
    }
    if (!place.exists_ && errno != ENOENT) {
        fail_with_file_error();
        return std::nullopt;
    }
    return place;
}

} // namespace platform

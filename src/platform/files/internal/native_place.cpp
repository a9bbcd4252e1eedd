#include "platform/files/internal/native_place.h"

#include "platform/files/internal/file_id.h"
#include "platform/files/internal/file_status.h"
#include "platform/files/internal/folded_names.h"
#include "platform/files/path.h"
#include "platform/internal/errno_table.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <linux/openat2.h>
#include <sys/syscall.h>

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

// Returns true if find_ignoring_case() has found no match.
bool has_no_match() {
    return errno == ENOENT || errno == ENODATA;
}

// Corrects the case of a path's components to their spelling on the disk. Returns false with errno set if one
// is missing or a look-up fails. Only for the last one errno is that of find_ignoring_case().
bool correct_case(int folder, std::string& path) {
    // Mostly the parent folder exists as written.
    const std::size_t last = path.rfind('/') + 1;
    const auto found = find_ignoring_case(folder, path.substr(0, last), std::string_view(path).substr(last));
    if (found) path.replace(last, path.npos, *found);
    if (found || has_no_match()) return found.has_value();

    // Otherwise find the longest prefix that exists.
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
            if (!spelled) return next < path.size() && has_no_match() ? fail_with_missing_parent() : false;
            path.replace(begin, name.size(), *spelled); // the same length: only A to Z differ
            if (next < path.size() && !prefix_exists(folder, path, next))
                return fail_with_missing_parent(); // a dangling link
        }
        end = next;
    }
    return true;
}

// Returns true if names in both mean the same files.
bool is_same_folder(int a, int b) {
    struct stat first, second;
    return a == b || (fstat(a, &first) == 0 && fstat(b, &second) == 0 && id_of(first) == id_of(second));
}

// Opens a folder, in whatever case its path is written. Returns an empty descriptor with errno set on
// failure.
unique_descriptor open_folder(int from, std::string path) {
    const auto open_written = [&] {
        return unique_descriptor(openat(from, path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    };
    unique_descriptor opened = open_written();
    if (!opened && errno == ENOENT && (correct_case(from, path) || errno == ENODATA)) opened = open_written();
    if (!opened && errno == ENOENT) fail_with_missing_parent();
    return opened;
}

// Opens a folder if its path is spelled as on the disk and has no link. It also fails in some containers,
// which forbid the call.
unique_descriptor open_without_links(int from, const std::string& path) {
    open_how how{};
    how.flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    how.resolve = RESOLVE_NO_SYMLINKS | RESOLVE_NO_MAGICLINKS;
    return unique_descriptor(static_cast<int>(syscall(SYS_openat2, from, path.c_str(), &how, sizeof how)));
}

bool is_private(uid_t owner, mode_t mode) {
    return (mode & (S_ISGID | 077)) == 0 && owner == geteuid();
}

// Opens the folder named by the first part of a long path, and leaves the remainder in `path`.
bool enter(unique_descriptor& folder, std::string& path) {
    const std::size_t cut = path.rfind('/', max_piece);
    unique_descriptor entered = open_folder(folder ? folder.get() : AT_FDCWD, path.substr(0, cut));
    if (!entered) return false;
    folder = std::move(entered);
    path.erase(0, cut + 1);
    return true;
}

} // namespace

bool native_place::is_private_folder() const {
    return exists_ && S_ISDIR(status_.stx_mode) && is_private(status_.stx_uid, status_.stx_mode);
}

bool native_place::is_same_file(const native_place& other) const {
    return exists_ && other.exists_ && status_.stx_ino == other.status_.stx_ino &&
           status_.stx_dev_major == other.status_.stx_dev_major &&
           status_.stx_dev_minor == other.status_.stx_dev_minor;
}

bool native_place::is_same_entry(const native_place& other) const {
    if (!is_same_file(other)) return false;
    const bool has_one_name = status_.stx_nlink == 1 || S_ISDIR(status_.stx_mode);
    return has_one_name || (name_ == other.name_ && is_same_folder(folder(), other.folder()));
}

// A server may show numbers of its own for the owners. Then it tells whose the folder is by letting him set
// its permissions; root may do that with any.
bool native_place::belongs_to_user(int folder) {
    struct stat status, trusted;
    if (fstat(folder, &status) != 0) return false;
    const uid_t user = geteuid();
    if (status.st_uid == user || status.st_uid == other_owner_) return true;
    const auto root = locate(trusted_);
    const unique_descriptor opened(openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if ((root && fstatat(root->folder(), root->name(), &trusted, 0) == 0 &&
         status.st_uid == trusted.st_uid) ||
        (user != 0 && opened && fchmod(opened.get(), status.st_mode & 07777) == 0)) {
        other_owner_ = status.st_uid;
        return true;
    }
    errno = EACCES;
    return false;
}

unique_descriptor native_place::open(int flags, mode_t mode) const {
    return unique_descriptor(openat(folder(), name(), flags | link_flags_ | O_CLOEXEC, mode));
}

unique_descriptor native_place::open_parent(int flags) const {
    const std::string above = name_.substr(0, name_.rfind('/') + 1);
    return unique_descriptor(openat(folder(), above.empty() ? "." : above.c_str(), flags | O_CLOEXEC));
}

// Looks for the name, as written first. Returns false with errno set if its folder is missing or a look-up
// fails.
bool native_place::look_up() {
    written_name_.clear();
    exists_ = read_status(folder(), name_, status_);
    if (exists_ || errno != ENOENT) return exists_;
    const std::string written = name_;
    std::string before;
    // The case of a component may be changed concurrently. So the file counts as missing only if two attempts
    // agree on the same path, or the first attempt agrees with the path as written.
    for (int tries = 0; tries < 8; ++tries) {
        before = std::exchange(name_, written);
        const bool is_listed = correct_case(folder(), name_);
        exists_ = (is_listed || errno == ENODATA) && read_status(folder(), name_, status_);
        if (is_listed && !exists_ && errno == ENOENT) errno = EAGAIN; // it has just been renamed
        if (exists_ || (errno != EAGAIN && name_ == before)) break;
    }
    if (name_ != written) {
        const std::size_t last = written.rfind('/') + 1;
        written_name_ = name_.substr(0, last) + written.substr(last);
    }
    return exists_ || errno == ENOENT;
}

// Enters the folder that has the name, but not through a link. Fails with ELOOP if there was one.
bool native_place::enter_folder() {
    const auto open_itself = [this] { return open(O_PATH | O_DIRECTORY); };
    unique_descriptor entered = open_itself();
    if (!entered && errno == ENOENT) {
        if (!look_up()) return false;
        if (!exists_) return fail_with_missing_parent();
        entered = open_itself();
        if (!entered && errno == ENOENT) errno = EAGAIN; // its name is changing
    }
    if (!entered && errno == ENOTDIR) {
        // The link may have gone again. Only a file proves that there is no folder.
        struct ::statx status;
        errno = read_status(folder(), name_, status) && S_ISREG(status.stx_mode) ? ENOTDIR : ELOOP;
    }
    if (!entered) return false;
    folder_ = std::move(entered);
    return true;
}

// Takes a path that may lead through links. Like the next one, it returns false with errno set on failure.
bool native_place::enter_path(std::string path) {
    while (path.size() > max_piece)
        if (!enter(folder_, path)) return false;
    name_ = std::move(path);
    return true;
}

// Enters the folder that the last name lies in, if no link leads there. Where owners count, one that is the
// user's alone will do: nobody else reaches what lies in it, whoever owns the folders above.
bool native_place::enter_parent(std::string_view path, owned_by folders) {
    const std::size_t last = path.rfind('/');
    if (last == path.npos) return false;
    unique_descriptor parent = open_without_links(folder(), std::string(path.substr(0, last)));
    if (!parent) return false;
    if (folders == owned_by::user) {
        struct stat status;
        if (fstat(parent.get(), &status) != 0 || !is_private(status.st_uid, status.st_mode)) return false;
    }
    folder_ = std::move(parent);
    name_ = path.substr(last + 1);
    return true;
}

// Takes a path that may do so only as far as the trusted folder. The folders are entered at once or, if that
// fails, one by one below that one.
bool native_place::enter_below(std::string trusted, std::string_view path, owned_by folders) {
    if (path == trusted) return enter_path(std::move(trusted));
    const std::size_t length = trusted.ends_with('/') ? trusted.size() - 1 : trusted.size();
    if (!path.starts_with(trusted) || path[length] != '/') return fail_with_missing_parent(); // ".." led out
    link_flags_ = O_NOFOLLOW;
    if (path.rfind('/') == length && path.size() <= max_piece) return enter_path(std::string(path));
    if (enter_parent(path, folders)) return true;
    while (trusted.size() > max_piece)
        if (!enter(folder_, trusted)) return false;
    unique_descriptor entered = open_folder(folder(), std::move(trusted));
    if (!entered) return false;
    folder_ = std::move(entered);
    path.remove_prefix(length + 1);
    if (enter_parent(path, folders)) return true;
    for (std::size_t end; (end = path.find('/')) != path.npos; path.remove_prefix(end + 1)) {
        name_ = path.substr(0, end);
        if (!enter_folder()) return false;
        if (folders == owned_by::user && !belongs_to_user(folder())) return false;
    }
    name_ = path;
    return true;
}

std::optional<native_place> locate(const path_argument& path) {
    auto text = to_native_text(path.text());
    if (!text) return std::nullopt;
    native_place place;
    if (path.folders() == owned_by::user) place.trusted_ = path.trusted();
    const bool has_folder =
        path.may_follow_links()
            ? place.enter_path(std::move(*text))
            : place.enter_below(to_native_text(path.trusted()).value_or(""), *text, path.folders());
    if (has_folder && place.look_up()) return place;
    fail_with_file_error();
    return std::nullopt;
}

} // namespace platform

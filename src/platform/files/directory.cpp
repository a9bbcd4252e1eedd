/*
 * Lists, creates and removes folders for callers that use paths with backslashes and expect this
 * layer's error codes. Paths go through locate(), which gives an open parent folder and a name in
 * it, and the system calls then work relative to that folder. Helpers return an error code, which
 * the public functions hand to report(), so last_error() changes only on failure. Deleting a tree
 * is left to a small class that carries the first error through the recursion.
 */
#include "platform/files/directory.h"

#include "platform/error.h"
#include "platform/files/internal/file_status.h"
#include "platform/files/internal/folder_reader.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/internal/share_table.h"
#include "platform/files/path.h"
#include "platform/internal/descriptor.h"
#include "platform/internal/errno_table.h"
#include "platform/text/text.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace platform {
namespace {

// Compares without regard to case. On a mismatch it lets the last `*` take one more byte and tries
// again: with "*b" and "abcb", the `b` at 1 matches too early, so taken grows to 2 and 3 until the
// last `b` ends both. Earlier stars need no second try.
bool matches(std::string_view pattern, std::string_view name) {
    // For backtracking: the position of the last `*`, and how far into the name it matches so far.
    std::size_t star = pattern.npos, taken = 0;
    std::size_t p = 0, n = 0;
    while (n < name.size()) {
        // Tested before the plain comparison, or a `*` in the name itself would use up the
        // wildcard.
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            taken = n;
        } else if (p < pattern.size() && pattern[p] == '?') {
            ++p;
            do ++n; // one character may be several bytes
            while (n < name.size() && (name[n] & 0xC0) == 0x80);
        } else if (p < pattern.size() && to_lower(pattern[p]) == to_lower(name[n])) {
            ++p, ++n;
        } else if (star != pattern.npos) {
            p = star + 1;
            n = ++taken;
        } else {
            return false;
        }
    }
    // The name is used up, so only stars may be left: "a*" matches "a", but "a?" does not.
    return pattern.find_first_not_of('*', p) == pattern.npos;
}

// Returns what the entry's type alone reveals. Some file systems refuse to stat an entry, and its name must
// still appear in the listing.
file_info info_from_type(std::uint8_t type) {
    file_info info;
    info.attributes = type == DT_DIR   ? attribute_directory
                      : type == DT_LNK ? attribute_link
                                       : attribute_normal;
    info.is_special = type == DT_FIFO || type == DT_SOCK || type == DT_CHR || type == DT_BLK;
    return info;
}

std::uint32_t remove_name(int folder, const char* name, int flags = 0) {
    // errno is read inside the callback, before anything else can change it.
    return change_names({{folder, name}},
                        [&] { return unlinkat(folder, name, flags) == 0 ? no_error : file_error(errno); });
}

// Deletes as much of a tree as possible, and records the first error.
class tree_deletion {
public:
    // The device is that of the tree's top folder; content on any other device is left alone.
    explicit tree_deletion(dev_t device) : device_(device) {}

    std::uint32_t failure() const { return failure_; }

    // Empties the folder, then removes it by its name in the parent. Each level keeps a descriptor
    // open while the levels below it are worked on.
    void remove_folder(int parent, const char* name) {
        if (depth_ == max_depth) return note(name_too_long);
        ++depth_;
        const unique_descriptor folder(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        // Saved now, because the calls below overwrite errno. For a full folder that may not be
        // read, access_denied is then noted instead of the less helpful directory_not_empty.
        const std::uint32_t closed = folder ? no_error : file_error(errno);
        if (folder) remove_content(folder.get());
        --depth_;
        // Fails with directory_not_empty if something was kept. An empty folder can be removed even if it
        // could not be opened.
        const std::uint32_t reason = remove_name(parent, name, AT_REMOVEDIR);
        if (reason != no_error) note(closed != no_error ? closed : reason);
    }

private:
    static constexpr int max_depth = 16'384; // no path has more components

    void remove_content(int folder) {
        struct stat status{};
        if (fstat(folder, &status) != 0 || status.st_dev != device_) return; // another volume is mounted here
        visible_names names;
        // Whatever names were read before the error are still deleted.
        if (!read_visible_names(folder, names)) note(file_error(errno));
        for (const auto& entry : names.entries) {
            const char* name = names.name(entry).data();
            if (is_folder(folder, name, entry.type))
                remove_folder(folder, name);
            else
                note(remove_name(folder, name));
        }
    }

    static bool is_folder(int parent, const char* name, std::uint8_t type) {
        // Some file systems do not tell the type, so the entry itself is asked. Links are not
        // followed: a link to a folder counts as a file, and only the link goes.
        if (type != DT_UNKNOWN) return type == DT_DIR;
        struct stat status{};
        return fstatat(parent, name, &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISDIR(status.st_mode);
    }

    // Keeps the first reason, which comes from the deepest level: if a file fails with
    // access_denied, the directory_not_empty of the folders above it does not replace that.
    // Passing no_error does no harm.
    void note(std::uint32_t reason) {
        // An entry that is already gone is not an error.
        if (failure_ == no_error && reason != file_not_found) failure_ = reason;
    }

    dev_t device_;
    int depth_ = 0;
    std::uint32_t failure_ = no_error;
};

// Creates a folder. Returns 0 or an error code.
std::uint32_t make_folder(const path_argument& path, folder_access access) {
    const auto place = locate(path);
    if (!place) return last_error();
    const mode_t mode = access == folder_access::owner_only ? 0700 : 0777;
    if (place->exists()) return already_exists;
    if (mkdirat(place->folder(), place->name(), mode) == 0) return no_error;
    // Somebody else may have created it since the check above. file_error() would return
    // file_exists, which create_directory_tree() does not accept.
    return errno == EEXIST ? already_exists : file_error(errno);
}

bool is_folder(const path_argument& path) {
    const auto info = get_file_info(path);
    return info && info->is_directory();
}

} // namespace

std::optional<directory_listing> list_directory(const path_argument& folder, std::string_view pattern) {
    const auto place = locate(folder.text().empty() ? path_argument(".") : folder);
    if (!place) return std::nullopt;
    const unique_descriptor opened = place->open(O_RDONLY | O_DIRECTORY);
    visible_names names;
    if (!opened || !read_visible_names(opened.get(), names)) {
        // A missing folder must differ from a pattern without matches, which gives file_not_found
        // below.
        report(errno == ENOENT ? path_not_found : file_error(errno));
        return std::nullopt;
    }
    if (const auto info = read_file_info(opened.get(), "."); info && info->is_locked) {
        report(access_denied);
        return std::nullopt;
    }

    directory_listing listing;
    // "*.*" stands for all names, even those without a dot, which matches() would leave out.
    const bool all = pattern == "*" || pattern == "*.*";
    const auto add = [&](std::string_view name, std::uint8_t type) {
        if (!all && !matches(pattern, name)) return;
        if (const auto info = read_file_info(opened.get(), name.data()))
            listing.entries_.push_back({name, *info});
        else if (errno != ENOENT) // ENOENT: deleted since it was listed
            listing.entries_.push_back({name, info_from_type(type), false});
    };
    listing.entries_.reserve(all ? names.entries.size() + 2 : 0);
    add(".", DT_DIR);
    add("..", DT_DIR);
    for (const auto& entry : names.entries) add(names.name(entry), entry.type);
    listing.names_ = std::move(names.text); // the move keeps the entries' views valid
    listing.complete_ = names.complete;
    if (listing.entries_.empty()) {
        report(file_not_found);
        return std::nullopt;
    }
    return listing;
}

bool create_directory(const path_argument& path, folder_access access) {
    return report(make_folder(path, access));
}

bool create_directory_tree(std::string_view path, folder_access access) {
    // The attempts below may set an error even if the whole succeeds, so the old one is put back
    // at the end.
    const std::uint32_t error_before = last_error();
    const auto full = full_path(path);
    if (!full) return false;
    if (is_folder(*full)) return true;

    // Walk up to the first folder that exists or can be created, then create the rest downwards.
    const std::size_t root = std::string_view("C:\\").size();
    // For "C:\a\b\c" with only the drive present, end goes from 8 to 6 to 4 while the parent is
    // reported missing. "C:\a" is created, and then end returns through 6 to 8. It never falls
    // below 3, which keeps the backslash of "C:\".
    std::size_t end = full->size();
    std::uint32_t reason;
    while ((reason = make_folder(full->substr(0, end), access)) == path_not_found && end > root)
        end = std::max(full->rfind('\\', end - 1), root);
    while ((reason == no_error || reason == already_exists) && end < full->size()) {
        end = std::min(full->find('\\', end + 1), full->size());
        reason = make_folder(full->substr(0, end), access);
    }
    // An existing name is a success only if it is a folder, perhaps one that another process has
    // just made; a file there is an error.
    if (reason != no_error && !(reason == already_exists && is_folder(*full))) return report(reason);
    set_last_error(error_before);
    return true;
}

bool remove_directory(const path_argument& path) {
    const auto place = locate(path);
    if (!place) return false;
    // A link to a folder is removed as a folder would be, but the system wants it unlinked like a
    // file. Its target stays.
    const bool link = place->exists() && S_ISLNK(place->status().stx_mode) && is_folder(path);
    return report(remove_name(place->folder(), place->name(), link ? 0 : AT_REMOVEDIR));
}

bool delete_tree(const path_argument& path) {
    const auto full = full_path(path.text());
    if (!full) return false;
    if (full->ends_with('\\')) return report(access_denied); // never delete a whole drive
    const auto place = locate(path);
    if (!place) return false;
    if (!place->exists()) return report(file_not_found);
    const auto& status = place->status();
    // A file or a link needs no recursion, and what the link leads to is not touched.
    if (!S_ISDIR(status.stx_mode)) return report(remove_name(place->folder(), place->name()));
    // The status holds the device in two halves; makedev() joins them into the form that fstat()
    // gives, for the comparison in remove_content().
    tree_deletion deletion(makedev(status.stx_dev_major, status.stx_dev_minor));
    deletion.remove_folder(place->folder(), place->name());
    return report(deletion.failure());
}

} // namespace platform

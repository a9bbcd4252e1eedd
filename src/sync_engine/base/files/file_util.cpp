/*
 * Wraps the platform's file calls for paths kept as UTF-16, converting them to UTF-8 on the way. A
 * move tries the platform's own move first; a folder that has to change volume goes through
 * copy_then_delete, which copies with copy_path and shell_copy and deletes the source only if two
 * snapshots of it agree. Nothing is kept between calls except the platform's last error, which
 * must be read right after the call that failed, before another call can replace it.
 */
#include "sync_engine/base/files/file_util.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/volume.h"
#include "sync_engine/base/files/file_enumerator.h"
#include "sync_engine/base/numbers.h"

#include <algorithm>
#include <random>
#include <tuple>

namespace halvesta::file_util {
namespace {

// Lets the getters of single values share one lookup; the member pointer chooses the value. `out`
// is assigned only after the lookup has succeeded, so a failure leaves it as it was.
template <class Value>
bool get(const file_path& path, Value file_info::* field, Value& out) {
    file_info info;
    if (!get_file_info(path, info)) return false;
    out = info.*field;
    return true;
}

using snapshot = std::vector<std::tuple<std::u16string, std::uint64_t, platform::file_time>>;

// Returns the paths, sizes and write times of a file or folder and everything below it.
snapshot take_snapshot(const file_path& folder) {
    const file_path root = folder.strip_trailing_separators();
    snapshot taken;
    const auto add = [&](const file_path& path, const platform::file_info& info) {
        // Paths are stored relative to the root, so a folder that was only renamed still compares
        // equal to its earlier snapshot. copy_then_delete depends on this.
        taken.emplace_back(path.remove_prefix(root).text(), info.size, info.written);
    };
    // For a single file this entry, with an empty relative path, is what reveals a change of size
    // or write time.
    if (const auto info = platform::get_file_info(root.utf8())) add(root, *info);
    FileEnumerator walk(root, true, enum_files | enum_directories);
    for (file_path path; !(path = walk.Next()).empty();) add(path, walk.find_info()->info);
    return taken;
}

bool copy_files(const file_path& folder, const file_path& target) {
    const auto listing = platform::list_directory(folder.utf8());
    // A listing that broke off counts as a failure, because the files it lacks would otherwise be
    // left out unnoticed.
    if (!listing || !listing->complete()) return false;
    // Stops at the first file that cannot be copied; those copied before it stay in the target.
    return std::ranges::all_of(*listing, [&](const platform::directory_entry& entry) {
        return entry.info.is_directory() || shell_copy(folder.append_ascii(entry.name), target, false);
    });
}

// Returns an unused path in the same folder, with a name that is never synced.
file_path temporary_beside(const file_path& path) {
    // Staying in the same folder keeps the later rename on one volume. A random value of 17 gives
    // "~norvek17.tmp".
    return path.dir_name().append(u"~norvek" + uint_to_wstring(std::random_device()()) + u".tmp");
}

// The error is tested before path_exists, whose own lookup could change it. A target that exists
// or cannot be examined rules out the copy, so a folder is never merged into or placed inside
// something already there.
bool move(const file_path& source, const file_path& target, platform::if_exists existing) {
    if (platform::move_file(source.utf8(), target.utf8(), existing)) return true;
    // Only folders cannot be moved to another volume in one call.
    return platform::last_error() == platform::not_same_device && !path_exists(target) &&
           copy_then_delete(source, target);
}

} // namespace

// Members are initialized in the order of their declaration, so creation_time must stay declared
// before birth_time, which reads it here.
file_info::file_info(const platform::file_info& known)
    : size(known.size), is_directory(known.is_directory()), last_modified(time_from_file_time(known.written)),
      last_accessed(time_from_file_time(known.accessed)), creation_time(time_from_file_time(known.created)),
      birth_time(known.has_birth_time ? creation_time : 0) {}

bool path_exists(const file_path& path) {
    // The last error is consulted only if the lookup failed; after a success it would say nothing
    // about this path.
    return platform::get_file_info(path.utf8()) || !platform::means_missing(platform::last_error());
}

bool directory_exists(const file_path& path) {
    const auto info = platform::get_file_info(path.utf8());
    return info && info->is_directory();
}

bool get_file_info(const file_path& path, file_info& info) {
    const auto found = platform::get_file_info(path.utf8());
    if (found) info = file_info(*found);
    return found.has_value();
}

bool get_file_size(const file_path& path, std::uint64_t& size) {
    return get(path, &file_info::size, size);
}

bool get_last_modified(const file_path& path, time_value& time) {
    return get(path, &file_info::last_modified, time);
}

bool get_creation_time(const file_path& path, time_value& time) {
    return get(path, &file_info::creation_time, time);
}

bool create_directory_tree(const file_path& path) {
    return platform::create_directory_tree(path.utf8());
}

bool shell_delete(const file_path& path, bool recursive) {
    if (is_too_long(path)) return false;
    const std::string name = path.strip_trailing_separators().utf8();
    // A failed deletion still counts as success if the path is certainly gone, for example because
    // it was never there.
    return (recursive ? platform::delete_tree(name) : platform::delete_file(name)) || !path_exists(path);
}

bool move_path(const file_path& source, const file_path& target) {
    return !is_too_long(source) && !is_too_long(target) && move(source, target, platform::if_exists::replace);
}

bool shell_move(const file_path& source, const file_path& target, platform::if_exists existing) {
    return move(source, target, existing);
}

bool shell_copy(const file_path& source, const file_path& target, bool recursive) {
    if (is_too_long(source) || is_too_long(target)) return false;
    const auto info = platform::get_file_info(source.utf8());
    if (!info) return false;
    // With an existing folder "b" as the target, "a/x.txt" is copied to "b/x.txt"; otherwise the
    // target is itself the new name.
    const file_path place = directory_exists(target) ? target.append_path(source.base_name()) : target;
    // Links are handled before folders, so a link is copied even without `recursive`.
    if (info->is_link()) return platform::copy_tree(source.utf8(), place.utf8()); // the link itself
    if (info->is_directory()) return recursive && platform::copy_tree(source.utf8(), place.utf8());
    return platform::copy_file(source.utf8(), place.utf8(), platform::if_exists::replace);
}

bool copy_path(const file_path& source, const file_path& target, bool recursive) {
    if (recursive) return shell_copy(source, target, true);
    // The target must exist before copy_files runs: shell_copy then puts each file inside it
    // instead of taking the target as the file's new name.
    return create_directory_tree(target) && copy_files(source, target);
}

bool copy_then_delete(const file_path& source, const file_path& target) {
    // Taken before copying starts, so that a change made during the copy shows up in the
    // comparison below.
    const snapshot before = take_snapshot(source);
    if (!copy_path(source, target, true) || !platform::flush_volume(target.utf8())) return false;
    // Rename the folder before the final comparison, to a name that is never synced, so that nothing is saved
    // into it afterwards. Not every file system can rename every folder.
    const file_path aside = temporary_beside(source);
    const bool is_aside = platform::move_file(source.utf8(), aside.utf8());
    const file_path& old = is_aside ? aside : source;
    // If the rename failed, the comparison and deletion use the original path. The deletion runs
    // only after the snapshots have matched.
    if (take_snapshot(old) == before && platform::delete_tree(old.utf8())) return true;
    // Gives the source its old name back after a mismatch or a failed deletion. The copy at the
    // target is not removed.
    if (is_aside) platform::move_file(aside.utf8(), source.utf8());
    return false;
}

} // namespace halvesta::file_util

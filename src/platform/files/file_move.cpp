#include "platform/files/file.h"
#include "platform/files/internal/file_copy.h"
#include "platform/files/internal/file_object.h"
#include "platform/files/internal/file_writers.h"
#include "platform/files/internal/folder_move.h"
#include "platform/files/internal/name_change.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/internal/share_table.h"
#include "platform/internal/errno_table.h"

#include <cerrno>
#include <string>

namespace platform {
namespace {

// Returns sharing_violation unless the file's identity, size and write time still match `then`.
std::uint32_t check_unchanged(entry_name file, const struct stat& then) {
    struct stat now;
    if (fstatat(file.folder, file.name, &now, AT_SYMLINK_NOFOLLOW) != 0) return file_error(errno);
    const bool unchanged = id_of(now) == id_of(then) && now.st_size == then.st_size &&
                           now.st_mtim.tv_sec == then.st_mtim.tv_sec &&
                           now.st_mtim.tv_nsec == then.st_mtim.tv_nsec;
    return unchanged ? no_error : sharing_violation;
}

// Deletes a file only if it is unchanged and no program can change it any more. Many programs save by
// replacing the file with a new one, which may happen right after a check. So the file is renamed first,
// checked again, and put back if it is another or still open for writing.
std::uint32_t unlink_unchanged(entry_name file, const struct stat& then) {
    const std::string temporary = temporary_beside(file.name);
    const entry_name aside{file.folder, temporary.c_str()};
    return change_names({file}, [&] {
        if (const std::uint32_t error = check_unchanged(file, then)) return error;
        if (const std::uint32_t error = rename_claimed(file, aside, if_exists::fail)) return error;
        std::uint32_t error = has_writers(aside) ? sharing_violation : check_unchanged(aside, then);
        if (error == no_error) error = result_of(unlinkat(aside.folder, aside.name, 0));
        // If a still newer file has taken the name, this one stays under the temporary name.
        if (error != no_error) rename_claimed(aside, file, if_exists::fail);
        return error;
    });
}

// Returns true if `from` is another name of the file `to`, or a link to it.
bool is_same_file(entry_name from, entry_name to) {
    struct stat file, target;
    return fstatat(from.folder, from.name, &file, 0) == 0 &&
           fstatat(to.folder, to.name, &target, AT_SYMLINK_NOFOLLOW) == 0 && id_of(file) == id_of(target);
}

// Calls make(place) to create a copy under a temporary name, then renames it to the target. Sets `replaced`
// if that replaced another file.
template <class Make>
std::uint32_t copy_to(const native_place& target, if_exists existing, bool& replaced, Make make) {
    const entry_name place{target.folder(), target.name()};
    if (target.exists() && existing == if_exists::fail) return already_exists;
    if (target.exists() && is_directory(place)) return access_denied;
    const std::string temporary = temporary_beside(target.name());
    const entry_name temporary_entry{target.folder(), temporary.c_str()};
    if (const std::uint32_t error = make(temporary_entry)) return error;
    std::uint32_t error = rename_entry(temporary_entry, place, if_exists::fail);
    replaced = error == already_exists && existing == if_exists::replace;
    if (replaced) error = rename_entry(temporary_entry, place, if_exists::replace);
    if (error != no_error) unlinkat(temporary_entry.folder, temporary_entry.name, 0);
    return error;
}

std::uint32_t move_to_volume(const native_place& from, const native_place& to, if_exists existing) {
    const entry_name old_entry{from.folder(), from.name()};
    const bool is_link = S_ISLNK(from.status().stx_mode);
    struct stat old, made;
    if (fstatat(old_entry.folder, old_entry.name, &old, AT_SYMLINK_NOFOLLOW) != 0) return file_error(errno);
    file_object source; // kept open to the end, to block writers
    const open_options deny_write{.access = access_read, .share = share_read | share_delete};
    if (!is_link)
        if (const std::uint32_t error = open_at(from, deny_write, source)) return error;
    bool replaced = false;
    const std::uint32_t copied = copy_to(to, existing, replaced, [&](entry_name place) {
        const std::uint32_t error =
            is_link ? copy_link(old_entry, place) : make_copy(source, place, purpose::move);
        if (error != no_error) return error;
        return result_of(fstatat(place.folder, place.name, &made, AT_SYMLINK_NOFOLLOW));
    });
    if (copied != no_error) return copied;
    std::uint32_t error = flush_name(to);
    if (error == no_error) {
        error = unlink_unchanged(old_entry, old);
        // The source was deleted or moved meanwhile: keep our copy, which may be the only one left.
        if (error == file_not_found) return no_error;
    }
    // Keep the copy if it replaced a file: that may have been the same file, moved by another process.
    if (error != no_error && !replaced) unlink_unchanged({to.folder(), to.name()}, made);
    return error;
}

} // namespace

bool move_file(const path_argument& from, const path_argument& to, if_exists target) {
    const auto old_place = locate(from);
    if (!old_place) return false;
    if (!old_place->exists()) return report(file_not_found);
    const auto new_place = locate(to);
    if (!new_place) return false;

    const bool renames_itself = old_place->is_same_entry(*new_place);
    const bool as_written = renames_itself || target == if_exists::fail_in_same_case;
    if (target == if_exists::fail_in_same_case) target = if_exists::fail;
    const entry_name old_entry{old_place->folder(), old_place->name()};
    const entry_name new_entry{new_place->folder(),
                               as_written ? new_place->written_name() : new_place->name()};
    if (renames_itself && last_name(old_entry.name) == last_name(new_entry.name)) return true;
    // Given two hard links of one file, the kernel would keep both and report success. A symbolic link that
    // replaced its own target would point to itself, and the file would be lost.
    if (!renames_itself && target == if_exists::replace && is_same_file(old_entry, new_entry))
        return report(sharing_violation);
    const std::uint32_t error = rename_entry(old_entry, new_entry, target);
    if (error != not_same_device) return report(error);
    if (is_directory(old_entry)) return report(move_folder_content(old_entry, new_entry));
    return report(renames_itself ? error : move_to_volume(*old_place, *new_place, target));
}

bool copy_file(const path_argument& from, const path_argument& to, if_exists target,
               const copy_progress& progress) {
    const opened_file source = open_path(from, {.access = access_read, .share = share_all});
    if (!source.file) return false;
    const auto new_place = locate(to);
    if (!new_place) return false;
    if (target == if_exists::replace && source.place->is_same_file(*new_place))
        return report(sharing_violation);
    bool replaced = false;
    const std::uint32_t error = copy_to(*new_place, target, replaced, [&](entry_name place) {
        return make_copy(*source.file, place, purpose::copy, progress);
    });
    return report(error == already_exists ? file_exists : error);
}

bool delete_file(const path_argument& path) {
    const auto place = locate(path);
    return place && report(unlink_entry({place->folder(), place->name()}));
}

bool flush_folder_of(const path_argument& path) {
    const auto place = locate(path);
    return (place && report(flush_name(*place))) || last_error() == access_denied;
}

} // namespace platform

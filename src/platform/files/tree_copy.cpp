/*
 * Copies a file, link or folder tree under a temporary name beside the target, flushes it, and
 * then moves it to its final name, so an unfinished copy never appears there. tree_copy descends
 * by open folders and single names: copy chooses by the kind of entry, and copy_folder calls it
 * again for each name inside.
 */
#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/internal/file_access.h"
#include "platform/files/internal/file_copy.h"
#include "platform/files/internal/folder_reader.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/path.h"
#include "platform/files/volume.h"
#include "platform/internal/errno_table.h"

#include <cerrno>
#include <sys/stat.h>

namespace platform {
namespace {

// Copies a tree, stopping at the first error.
class tree_copy {
public:
    std::uint32_t copy(entry_name from, entry_name to) {
        struct stat status;
        if (fstatat(from.folder, from.name, &status, AT_SYMLINK_NOFOLLOW) != 0) return file_error(errno);
        if (S_ISLNK(status.st_mode)) return copy_link(from, to);
        if (!S_ISDIR(status.st_mode) && !S_ISREG(status.st_mode)) return not_supported; // a pipe or device

        // The entry may have been exchanged since fstatat. O_NOFOLLOW then refuses a link, and
        // O_NONBLOCK keeps the open from waiting on a pipe.
        const int flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
        unique_descriptor opened(openat(from.folder, from.name, flags));
        if (!opened) return file_error(errno);
        if (S_ISDIR(status.st_mode)) return copy_folder(opened.get(), status, to);
        file_object file;
        const std::uint32_t error = file.open(std::move(opened), {.access = access_read, .share = share_all});
        return error != no_error ? error : make_copy(file, to, purpose::tree);
    }

private:
    static constexpr int max_depth = 16'384; // no path has more components

    std::uint32_t copy_folder(int from, const struct stat& status, entry_name to) {
        if (id_of(status) == made_)
            return invalid_parameter; // the target is inside the source: endless recursion
        if (depth_ == max_depth) return name_too_long;
        // The owner's rights are added because the copy of a read-only folder could not be filled
        // otherwise.
        const mode_t mode = mode_without_list(from, status.st_mode) | S_IRWXU;
        if (mkdirat(to.folder, to.name, mode) != 0) return file_error(errno);
        const unique_descriptor made(
            openat(to.folder, to.name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        struct stat made_status;
        if (!made || fstat(made.get(), &made_status) != 0) return file_error(errno);
        // The root is enough to compare with: links are not followed, so a walk into the copy
        // meets its root first.
        if (depth_ == 0) made_ = id_of(made_status);

        visible_names names;
        if (!read_visible_names(from, names)) return file_error(errno);
        // An incomplete list fails the copy rather than leaving entries out silently.
        if (!names.complete) return invalid_name;
        ++depth_;
        for (const auto& entry : names.entries) {
            const char* const name = names.name(entry).data();
            // An error leaves depth_ raised, which does not matter: it ends the whole copy, and
            // copy_tree uses a new object each time.
            if (const std::uint32_t error = copy({from, name}, {made.get(), name})) return error;
        }
        --depth_;
        return no_error;
    }

    int depth_ = 0;
    file_id made_{}; // the root folder of the copy
};

} // namespace

bool copy_tree(std::string_view from, std::string_view to) {
    const auto source = locate(from);
    if (!source) return false;
    const auto target = locate(to);
    if (!target) return false;
    if (target->exists()) return report(already_exists);
    const std::string full = full_path(to).value();
    // Keeps the last separator, so for C:\a\b the temporary name is put in C:\a and the final move
    // stays within one folder.
    const std::string temporary = full.substr(0, full.rfind('\\') + 1) + temporary_name();
    const auto place = locate(temporary);
    if (!place) return false;

    std::uint32_t error =
        tree_copy().copy({source->folder(), source->name()}, {place->folder(), place->name()});
    // Flushed before the move, so that the final name does not reach the disk ahead of the
    // content.
    if (error == no_error && flush_volume(temporary) && move_file(temporary, to)) return true;
    // A failed flush or move leaves its reason in last_error(), which must be read before
    // delete_tree can change it.
    if (error == no_error) error = last_error();
    delete_tree(temporary);
    return report(error);
}

} // namespace platform

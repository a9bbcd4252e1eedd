/*
 * Answers come from a cache, or else from the parent's answer and then the disk. As each parent is
 * looked up the same way, a path is settled from the root down, and siblings share that work.
 */
#include "sync_engine/state/changes/disk_view.h"

#include "platform/error.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/state/paths/path_filter.h"
#include "sync_engine/state/paths/server_path.h"

namespace halvesta {

const disk_view::sight& disk_view::look(std::u16string_view path) {
    const auto known = seen_.find(path);
    // Examining adds the parents to the same map. Its references survive insertions, so earlier
    // results stay valid.
    return known != seen_.end() ? known->second : seen_.emplace(path, examine(path)).first->second;
}

disk_view::sight disk_view::examine(std::u16string_view path) {
    debug_assert(path.starts_with(u'/'));
    const file_path local = folder_.make_local_path(path);
    if (path == u"/") // may be a link or a mount point itself
        return {file_util::directory_exists(local) ? presence::folder : presence::unknown, {}};
    if (is_ignored_name(last_name(path))) return {presence::ignored, {}};
    if (is_reserved_device_name(local)) return {presence::left_out, {}};

    // The parent decides first: below a file or a missing folder all is missing, and below a link
    // all is left out without asking the disk.
    const presence parent = look(parent_path(path)).what;
    if (parent == presence::file) return {presence::missing, {}};
    if (parent != presence::folder) return {parent, {}};

    if (const auto info = platform::get_file_info(local.utf8())) {
        if (former_names_.contains(local.utf8())) return {presence::missing, {}};
        if (is_left_out(*info)) return {presence::left_out, {}};
        if (info->is_locked) return {presence::unknown, {}};
        return {info->is_directory() ? presence::folder : presence::file, file_util::file_info(*info)};
    }
    // Any other failure gives unknown, so an unreadable file does not pass for a removed one.
    return {platform::means_missing(platform::last_error()) ? presence::missing : presence::unknown, {}};
}

} // namespace halvesta

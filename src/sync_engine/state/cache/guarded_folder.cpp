#include "sync_engine/state/cache/guarded_folder.h"

#include "platform/error.h"
#include "platform/files/access.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "plugin_support/framework_client/frame_thread.h"
#include "sync_engine/base/files/file_util.h"
#include "sync_engine/state/account_files.h"
#include "sync_engine/state/paths/server_path.h"

namespace halvesta {

bool guarded_folder::is_present() const {
    vorhelm_assert(plugin_support::in_frame_thread());
    if (is_root_present_()) return true;
    platform::set_last_error(platform::path_not_found);
    return false;
}

bool guarded_folder::create_folders(const file_path& path) {
    if (file_util::directory_exists(path)) return is_present() && may_use(path);
    if (!holds(path)) { // the root itself is missing
        platform::set_last_error(platform::path_not_found);
        return false;
    }
    const file_path parent = path.dir_name();
    if (!file_util::directory_exists(parent) && !create_folders(parent)) return false;
    const file_path cache = folder_.cache_folder();
    if (!is_present() || (cache.is_parent_of(path) && !may_use(cache))) return false;
    using enum platform::folder_access;
    const auto access = folder_.is_in_cache(path) ? owner_only : normal;
    if (!platform::create_directory(folder_.without_strangers(path), access)) {
        const std::uint32_t error = platform::last_error();
        if (file_util::directory_exists(path)) return may_use(path);
        platform::set_last_error(error);
        return false;
    }
    if (path == cache) make_private(folder_.without_links(path));
    note_change(path);
    return true;
}

bool guarded_folder::may_use(const file_path& folder) const {
    if (!folder_.is_in_cache(folder)) return true;
    const file_path cache = folder_.cache_folder();
    return (folder == cache || may_use(cache)) &&
           platform::close_own_folder(folder_.without_strangers(folder));
}

bool guarded_folder::remove_folder(const file_path& path) {
    vorhelm_assert(holds(path));
    if (!is_present() || !platform::remove_directory(folder_.without_links(path))) return false;
    note_change(path);
    return true;
}

bool guarded_folder::move(const file_path& from, const file_path& to, platform::if_exists existing) {
    vorhelm_assert(holds(from) && holds(to));
    vorhelm_assert(existing != platform::if_exists::replace);
    if (!is_present()) return false;
    if (!platform::move_file(folder_.without_links(from), folder_.without_strangers(to), existing))
        return false;
    note_change(from);
    note_change(to);
    return true;
}

bool guarded_folder::flush() {
    if (!is_present()) return false;
    std::erase_if(unflushed_, [this](const auto& changed) {
        const auto& [folder, paths] = changed;
        // A folder that has been removed since, or replaced by a link, has nothing to flush.
        if (platform::flush_folder_of(folder_.without_links(*paths.begin())) ||
            platform::last_error() == platform::path_not_found ||
            platform::last_error() == platform::name_unresolvable) {
            failures_.note_success(folder);
            return true;
        }
        failures_.note_failure("flushing", folder);
        return false;
    });
    if (unflushed_.empty()) return true;
    if (!is_present()) return false; // which explains the failures
    for (const auto& [folder, paths] : unflushed_) on_unflushed_(folder);
    return true;
}

bool guarded_folder::is_flushed(std::u16string_view path) const {
    vorhelm_assert(plugin_support::in_frame_thread());
    for (; path != u"/"; path = parent_path(path)) {
        const auto folder = unflushed_.find(parent_path(path));
        if (folder != unflushed_.end() && folder->second.contains(path)) return false;
    }
    return true;
}

// What happens within the cache folder is recorded nowhere, and a move out of it or into it is flushed with
// its other end.
void guarded_folder::note_change(const file_path& path) {
    vorhelm_assert(plugin_support::in_frame_thread());
    if (folder_.cache_folder().is_parent_of(path)) return;
    const std::u16string changed = folder_.to_server_path(path);
    unflushed_[std::u16string(parent_path(changed))].insert(changed);
}

} // namespace halvesta

#include "sync_engine/state/paths/sync_folder.h"

#include "plugin_support/base/assertion.h"
#include "sync_engine/state/paths/path_filter.h"

#include <algorithm>

namespace halvesta {
namespace {

// The root may be a whole drive, which earlier versions have stored as "C:". A path in that is "C:a".
bool is_at_or_below(std::u16string_view path, std::u16string_view root) {
    const bool is_drive = root.ends_with(u'\\') || root.ends_with(u':');
    return paths_equal_ignore_case(path.substr(0, root.size()), root) &&
           (path.size() == root.size() || path[root.size()] == u'\\' || is_drive);
}

} // namespace

file_path sync_folder::cache_folder() const {
    return root_.append(cache_folder_name);
}

bool sync_folder::is_in_cache(const file_path& local_path) const {
    const file_path cache = cache_folder();
    return local_path == cache || cache.is_parent_of(local_path);
}

file_path sync_folder::make_local_path(std::u16string_view server_path) const {
    const file_path relative = file_path(std::u16string(server_path)).to_relative_backslashes();
    return relative.empty() ? root_ : root_.append_path(relative);
}

std::u16string sync_folder::to_server_path(const file_path& local_path) const {
    std::u16string path = local_path.strip_trailing_separators().text();
    vorhelm_assert(is_at_or_below(path, root_.text()));
    path.erase(0, root_.text().size());
    std::ranges::replace(path, u'\\', u'/');
    if (!path.starts_with(u'/')) path.insert(0, 1, u'/'); // the root, or below a drive's root
    return path;
}

platform::path_argument sync_folder::without_links(const file_path& local_path) const {
    debug_assert(is_at_or_below(local_path.text(), root_.text()));
    return {local_path.utf8(), root_.utf8().size()};
}

platform::path_argument sync_folder::without_strangers(const file_path& local_path) const {
    if (!is_in_cache(local_path)) return without_links(local_path);
    return {local_path.utf8(), root_.utf8().size(), platform::owned_by::user};
}

} // namespace halvesta

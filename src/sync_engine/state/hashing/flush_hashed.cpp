/*
 * Flushes a batch of hashed results: for each, the folder that holds its name, then its content.
 * Folders are remembered within one call, so 50 files of one folder cost one folder flush and 50
 * content flushes. A result that fails is altered in place and the loop goes on with the next.
 */
#include "sync_engine/state/hashing/flush_hashed.h"

#include "plugin_support/base/assertion.h"
#include "sync_engine/base/files/file_handle.h"
#include "sync_engine/state/paths/server_path.h"

#include <map>

namespace halvesta {
namespace {

bool flush_content(const platform::path_argument& path) {
    const scoped_handle file = file_util::open_file(path, file_util::open_if_exists | file_util::access_read);
    return file && file_util::flush_file(file.get());
}

} // namespace

bool flush_hashed(const sync_folder& folder, std::span<hash_result* const> hashed,
                  const std::function<bool()>& may_continue) {
    std::map<std::u16string, bool> folders; // whether each was flushed
    for (hash_result* const result : hashed) {
        if (!may_continue()) return false;
        debug_assert(result->code == hash_code::hashed);
        const platform::path_argument path = folder.without_links(result->request.path);
        // A new entry starts as false and is then set by the one flush of its folder. A failed
        // flush is remembered too, and fails all later results of that folder.
        const auto [parent, is_new] = folders.try_emplace(std::u16string(parent_path(result->request.path)));
        if (is_new) parent->second = platform::flush_folder_of(path);
        const bool has_content = result->request.size > 0;
        // Folders and empty files may fail to open or flush here, which does not count against
        // them: with no content, it is enough that the parent folder was flushed.
        if (parent->second && (flush_content(path) || !has_content)) continue;
        result->code = hash_code::unreadable;
        result->content_id.clear();
        result->group_hashes.clear();
    }
    return true;
}

} // namespace halvesta

#include "sync_engine/state/hashing/flush_hashed.h"

#include "plugin_support/base/assertion.h"
#include "sync_engine/base/files/file_handle.h"

#include <map>

namespace halvesta {
namespace {

bool flush_content(const file_path& path) {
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
        const file_path path = folder.make_local_path(result->request.path);
        const auto [parent, is_new] = folders.try_emplace(path.dir_name().text());
        if (is_new) parent->second = platform::flush_folder_of(path.utf8());
        const bool has_content = result->request.size > 0;
        if (parent->second && (flush_content(path) || !has_content)) continue;
        result->code = hash_code::unreadable;
        result->content_id.clear();
        result->group_hashes.clear();
    }
    return true;
}

} // namespace halvesta

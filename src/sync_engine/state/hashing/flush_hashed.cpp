#include "sync_engine/state/hashing/flush_hashed.h"

#include "platform/error.h"
#include "sync_engine/base/files/file_handle.h"

#include <map>

namespace halvesta {
namespace {

bool flush_content(const file_path& path) {
    const scoped_handle file = file_util::open_file(path, file_util::open_if_exists | file_util::access_read);
    return file && file_util::flush_file(file.get());
}

// Without permission to list a folder nobody can flush it. Most file systems flush a file's name with the
// file.
bool flush_folder_of(const file_path& path) {
    return platform::flush_folder_of(path.utf8()) || platform::last_error() == platform::access_denied;
}

} // namespace

void flush_hashed(const sync_folder& folder, std::span<hash_result* const> hashed) {
    std::map<std::u16string, bool> folders; // whether each was flushed
    for (hash_result* const result : hashed) {
        const file_path path = folder.make_local_path(result->request.path);
        const auto [parent, is_new] = folders.try_emplace(path.dir_name().text());
        if (is_new) parent->second = flush_folder_of(path);
        const bool has_content = result->request.size > 0;
        if (parent->second && (flush_content(path) || !has_content)) continue;
        result->code = hash_code::unreadable;
        result->content_id.clear();
        result->group_hashes.clear();
    }
}

} // namespace halvesta

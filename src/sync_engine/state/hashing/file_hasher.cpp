/*
 * Hashes one file chunk by chunk and ties the hashes to the version that the request describes.
 * hash_file compares the path with the request, opens the file, reads it through hash_chunks, and
 * compares again by the handle and by the path, so that a swap or an edit that alters size or time
 * ends as `changed`. hash then makes the content id from the chunk hashes, or drops them on
 * failure. Buffer, hasher and pause counter are kept from file to file, so one object serves one
 * thread.
 */
#include "sync_engine/state/hashing/file_hasher.h"

#include "platform/threads/wait.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/files/file_handle.h"
#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/stores/block_list.h"

namespace halvesta {
namespace {

// With blocks of 4096 bytes, that is a pause after 204800 bytes.
constexpr std::size_t blocks_between_pauses = 50;

// For folders only the kind has to match: their size and time are not compared. A file in place of
// a folder, or the reverse, is another version.
bool is_requested_version(const file_util::file_info& found, const hash_request& request) {
    if (found.is_directory || request.is_folder) return found.is_directory == request.is_folder;
    return found.size == request.size && found.last_modified == request.mtime;
}

} // namespace

// A read that fails halfway has already added some chunk hashes. They are cleared here, so a
// result that is not `hashed` carries none.
void file_hasher::hash(hash_result& result, const std::function<bool()>& may_continue) {
    result.code = hash_file(result, may_continue);
    if (result.code == hash_code::hashed)
        result.content_id = make_content_id(result.group_hashes);
    else
        result.group_hashes.clear();
}

// Returns `hashed` if the path leads to the requested version without passing anything that is not synced.
hash_code file_hasher::check_path(const hash_request& request) const {
    const auto [what, info] = disk_view(folder_).look(request.path);
    switch (what) {
    case presence::missing: return hash_code::unreadable;
    case presence::unknown: return hash_code::locked;
    case presence::file:
    case presence::folder:
        return is_requested_version(info, request) ? hash_code::hashed : hash_code::changed;
    default: return hash_code::changed;
    }
}

// Returns `hashed` for a folder or an empty file that certainly lies in the sync folder. Nothing else proves
// that no link was on the way: they are not opened.
hash_code file_hasher::check_place(const hash_request& request) const {
    const auto found = platform::get_file_info(folder_.without_links(request.path));
    if (!found) return hash_code::unreadable;
    return is_requested_version(file_util::file_info(*found), request) ? hash_code::hashed
                                                                       : hash_code::changed;
}

hash_code file_hasher::hash_file(hash_result& result, const std::function<bool()>& may_continue) {
    const hash_request& request = result.request;
    if (const hash_code before = check_path(request); before != hash_code::hashed) return before;
    // Folders come this way too if their request keeps the default size of 0.
    if (request.size == 0) return check_place(request); // so it needs no permission to be read

    std::int32_t error = file_util::open_ok;
    const scoped_handle file =
        file_util::open_file(folder_.without_links(request.path),
                             file_util::open_if_exists | file_util::access_read, nullptr, &error);
    // These two errors are tested before the null handle, since they too may leave no file, and
    // would then end as `unreadable` instead of `locked`.
    if (error == file_util::open_in_use || error == file_util::open_access_denied) return hash_code::locked;
    if (!file) return hash_code::unreadable;

    result.is_open = platform::is_open_for_writing(file.get());
    const hash_code code = hash_chunks(file.get(), result, may_continue);
    if (code != hash_code::hashed) return code;

    // Another file may have taken the path since it was opened, so the one that was read must be the
    // requested version too.
    file_util::file_info opened;
    if (!file_util::get_file_info_by_handle(file.get(), opened)) return hash_code::unreadable;
    // The handle shows whether the file that was read still has the requested size and time; the
    // path is looked at once more because it may lead elsewhere by now.
    return is_requested_version(opened, request) ? check_path(request) : hash_code::changed;
}

hash_code file_hasher::hash_chunks(platform::handle file, hash_result& result,
                                   const std::function<bool()>& may_continue) {
    debug_assert(result.group_hashes.empty());
    const std::uint64_t size = result.request.size;
    // Allocated at the first file with content and reused for later ones. An empty file needs no
    // buffer and cannot fail with `no_memory`.
    if (size > 0 && !buffer_) buffer_.reset(pool_alloc(file_chunk_size));
    if (size > 0 && !buffer_) return hash_code::no_memory;
    // A file that is 10 bytes longer than one chunk takes two turns: a full chunk, then a length
    // of 10. Both early returns for a bad read come before the hasher gets any of that chunk, so
    // no half chunk is left in it for the next file.
    for (std::uint64_t position = 0; position < size; position += file_chunk_size) {
        const auto length = static_cast<std::uint32_t>(std::min(file_chunk_size, size - position));
        const std::int32_t bytes = file_util::read_file_at(file, position, buffer_.get(), length);
        if (bytes < 0) return hash_code::unreadable;
        if (static_cast<std::uint32_t>(bytes) < length) return hash_code::changed; // truncated meanwhile
        platform::begin_flush(file, position, length);
        add_with_pauses({static_cast<const char*>(buffer_.get()), length});
        result.group_hashes.push_back(hasher_.finish());
        // Asked after the last chunk as well, so a file that was cancelled during its final read
        // still ends as `cancelled`.
        if (!may_continue()) return hash_code::cancelled;
    }
    return hash_code::hashed;
}

// The count of blocks carries over between chunks and files, so many small files lead to pauses
// just as one large file does. With 30 blocks counted, 100000 bytes are split: 81920 bytes fill
// the remaining 20 blocks, a pause follows, and the other 18080 bytes count as 5 blocks.
void file_hasher::add_with_pauses(std::string_view data) {
    while (!data.empty()) {
        // Never 0, because the counter is reset as soon as it reaches 50; with 0 the part would be
        // empty and the loop would not end. A part cut here ends at a block boundary, as
        // chunk_hasher::add demands.
        const std::size_t blocks_left = blocks_between_pauses - blocks_since_pause_;
        const std::string_view part = data.substr(0, blocks_left * hash_block_size);
        hasher_.add(part);
        data.remove_prefix(part.size());
        blocks_since_pause_ += (part.size() + hash_block_size - 1) / hash_block_size;
        if (blocks_since_pause_ < blocks_between_pauses) continue;
        platform::sleep(1);
        blocks_since_pause_ = 0;
    }
}

} // namespace halvesta

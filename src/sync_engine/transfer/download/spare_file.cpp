#include "sync_engine/transfer/download/spare_file.h"

#include "platform/error.h"
#include "platform/files/file.h"
#include "sync_engine/base/files/file_handle.h"
#include "sync_engine/state/hashing/file_hasher.h"

namespace halvesta {
namespace {

made_spare_file failure() {
    const std::uint32_t error = platform::last_error();
    const bool is_full = error == platform::disk_full;
    return {.result = is_full ? spare_file_result::disk_full : spare_file_result::failed, .error = error};
}

// Returns the result for an open file whose content is on the disk.
made_spare_file describe(const file_path& path, platform::handle file) {
    spare_file made{path, {}};
    if (!file_util::get_file_info_by_handle(file, made.info)) return failure();
    return {.result = spare_file_result::ready, .file = std::move(made)};
}

// A content reaches the disk before it counts as ready, so that a power cut never leaves a name without it.
made_spare_file flush_and_describe(const file_path& path, platform::handle file) {
    return file_util::flush_file(file) ? describe(path, file) : failure();
}

bool is_missing(const file_path& path) {
    return !file_util::path_exists(path);
}

// Returns `ready`, with what the file was before it was read, if it has the ordered content.
made_spare_file verify(const sync_folder& folder, const spare_file_order& order, platform::handle file,
                       const std::function<bool()>& may_continue) {
    file_util::file_info info;
    if (!file_util::get_file_info_by_handle(file, info)) return failure();
    if (info.size != order.size) return {.result = spare_file_result::wrong_content};
    hash_result hashed;
    hashed.request.size = order.size;
    switch (file_hasher(folder).hash_chunks(file, hashed, may_continue)) {
    case hash_code::hashed: break;
    case hash_code::changed: return {.result = spare_file_result::wrong_content};
    default: return failure();
    }
    if (make_content_id(hashed.group_hashes) != order.content_id)
        return {.result = spare_file_result::wrong_content};
    return {.result = spare_file_result::ready, .file = {.path = {}, .info = info}};
}

// Makes a kept copy the spare file, where it lies. A program may write to it at any time, so its time is that
// from before it was read: it is no longer unchanged then.
made_spare_file take_kept_copy(const sync_folder& folder, const spare_file_order& order,
                               const std::function<bool()>& may_continue) {
    const platform::path_argument kept = folder.without_links(order.source);
    const auto mode = platform::get_copy_mode(kept);
    const scoped_handle file = file_util::open_file(kept, file_util::open_if_exists | file_util::access_read);
    if (!mode || !file) {
        made_spare_file failed = failure();
        if (is_missing(order.source)) failed.result = spare_file_result::source_missing;
        return failed;
    }
    if (platform::is_open_for_writing(file.get())) return {.error = platform::sharing_violation};
    made_spare_file made = verify(folder, order, file.get(), may_continue);
    if (made.result != spare_file_result::ready) return made;
    if (!file_util::flush_file(file.get()) || !platform::reset_permissions(kept)) return failure();
    made.file = {order.source, made.file.info, *mode, /*is_kept_copy=*/true};
    return made;
}

} // namespace

bool spare_file::is_unchanged() const {
    const auto now = platform::get_file_info(path.utf8());
    if (!now || now->is_directory() || now->is_link() || now->is_special) return false;
    if (is_kept_copy && platform::is_open_for_writing(path.utf8())) return false;
    const file_util::file_info found(*now);
    return found.size == info.size && found.last_modified == info.last_modified;
}

made_spare_file make_spare_file(const sync_folder& folder, const spare_file_order& order,
                                const std::function<bool()>& may_continue) {
    if (order.may_move) {
        const made_spare_file taken = take_kept_copy(folder, order, may_continue);
        if (taken.result != spare_file_result::failed && taken.result != spare_file_result::disk_full)
            return taken;
    }
    const bool is_copy = !order.source.empty();
    const platform::path_argument target = folder.without_strangers(order.target);
    const auto copy_source = [&] {
        return platform::copy_file(folder.without_links(order.source), target, platform::if_exists::replace,
                                   [&](std::uint64_t, std::uint64_t) { return may_continue(); });
    };
    const auto mode =
        is_copy ? platform::get_copy_mode(folder.without_links(order.source)) : platform::new_file_mode;
    if (is_copy && !(mode && copy_source())) {
        made_spare_file failed = failure();
        if (is_missing(order.source)) failed.result = spare_file_result::source_missing;
        return failed;
    }
    const scoped_handle file =
        file_util::open_file(target, file_util::open_if_exists | file_util::access_read);
    if (!file) return failure();
    made_spare_file made = verify(folder, order, file.get(), may_continue);
    if (made.result != spare_file_result::ready) return made;
    // The download service has flushed a finished download before it got its name.
    made = is_copy ? flush_and_describe(order.target, file.get()) : describe(order.target, file.get());
    made.file.mode = *mode;
    return made;
}

made_spare_file make_empty_spare_file(const sync_folder& folder, const file_path& target) {
    const scoped_handle file = file_util::open_file(folder.without_links(target),
                                                    file_util::create_or_replace | file_util::access_write);
    return file ? flush_and_describe(target, file.get()) : failure();
}

} // namespace halvesta

#include "sync_engine/state/changes/sync_root.h"

#include "platform/files/access.h"
#include "platform/files/directory.h"
#include "sync_engine/state/account_files.h"
#include "sync_engine/state/file_errors.h"
#include "sync_engine/state/paths/path_filter.h"

namespace halvesta {
namespace {

// Returns 0 if the file system tells no such time.
time_value birth_time_of(const std::string& path, const platform::file_info& info) {
    return time_from_file_time(info.has_birth_time ? info.created : platform::read_ntfs_birth_time(path));
}

// FAT keeps local time, so all its times move by an hour when summer time begins or ends.
bool is_same_time(time_value a, time_value b) {
    const time_span apart = std::abs(a - b);
    return a != 0 && b != 0 && (apart == 0 || apart == microseconds_per_hour);
}

} // namespace

bool sync_root::is_known() const {
    const auto found = look();
    return found && is_taken(*found);
}

sync_root::finding sync_root::check(bool is_starting) {
    const auto found = look();
    if (!found) return finding::missing;
    const bool is_any_taken = database_.get_root_times().has_value();
    if (!is_any_taken && was_taken_earlier(*found)) database_.set_root_times(found->times);
    if (is_taken(*found)) {
        keep_current(found->times);
        return finding::known;
    }
    const bool is_free = (!is_any_taken && database_.is_journal_empty()) ||
                         (is_starting && find_cache_folder() && database_.clear_journal());
    return is_free && take() ? finding::taken : finding::missing;
}

void sync_root::close_cache_folder() {
    if (!is_known() || !find_cache_folder()) return;
    make_private(folder_.without_links(folder_.cache_folder()));
    // On an overlay file system that may have been the first write, which changes the times. The cache folder
    // shows that the root still stands there.
    const auto found = look();
    if (found && find_cache_folder()) keep_current(found->times);
}

bool sync_root::is_cache_name_taken() const {
    return platform::get_file_info(cache_path()) && !find_cache_folder();
}

std::optional<sync_root::sight> sync_root::look() const {
    const std::string root = folder_.root().utf8();
    const auto info = platform::get_file_info(root);
    if (!info || !info->is_directory() || info->is_locked) return std::nullopt;
    sight found{.times = {.folder = birth_time_of(root, *info)}, .is_dated = info->has_birth_time};
    const auto cache = info->is_mount_point ? find_cache_folder() : std::nullopt;
    if (cache) found.times.cache = birth_time_of(cache_path(), *cache);
    return found;
}

bool sync_root::is_taken(const sight& found) const {
    const auto taken = database_.get_root_times();
    if (!taken) return false;
    if (*taken == root_times()) return found.times == *taken && find_cache_folder();
    return is_same_time(taken->folder, found.times.folder) || is_same_time(taken->cache, found.times.cache);
}

// Compares with the value of earlier versions as these did. They knew only the folder's own time, and not
// that of NTFS through FUSE.
bool sync_root::was_taken_earlier(const sight& found) const {
    const time_value old = database_.get_root_birth();
    return old != 0 ? old == found.times.folder : !found.is_dated && find_cache_folder();
}

// Stores the time that has changed. A mount point's cache folder that is gone is made anew, and has its time
// stored by the next check. It is looked for twice, because the volume may have gone before the first time:
// what is made in its bare mount point keeps systems from mounting it there again.
void sync_root::keep_current(const root_times& found) {
    const root_times taken = database_.get_root_times().value_or(found);
    if (taken.cache == 0 || found.cache != 0) {
        if (taken != found) database_.set_root_times(found);
    } else if (is_known()) {
        make_cache_folder();
    }
}

std::string sync_root::cache_path() const {
    return folder_.cache_folder().utf8();
}

std::optional<platform::file_info> sync_root::find_cache_folder() const {
    auto info = platform::get_file_info(cache_path());
    if (info && !platform::is_own_folder(folder_.without_strangers(folder_.cache_folder()))) info.reset();
    return info;
}

bool sync_root::make_cache_folder() const {
    const std::string cache = cache_path();
    if (!platform::create_directory(cache, platform::folder_access::owner_only)) return false;
    make_private(folder_.without_links(folder_.cache_folder()));
    return true;
}

// The times are read after the first write, since that changes them on an overlay file system.
bool sync_root::take() {
    if (!find_cache_folder() && !make_cache_folder()) {
        failures_.note_failure(last_error_text());
        return false;
    }
    failures_.note_success();
    const auto found = look();
    return found && database_.set_root_times(found->times);
}

} // namespace halvesta

#include "sync_engine/state/changes/sync_root.h"

#include "platform/files/directory.h"
#include "sync_engine/state/file_errors.h"
#include "sync_engine/state/paths/path_filter.h"

namespace halvesta {
namespace {

// Returns nullopt if there is no folder or it is locked, and 0 if its file system keeps no such times.
std::optional<time_value> birth_time_of(const file_path& folder) {
    const auto info = platform::get_file_info(folder.utf8());
    if (!info || !info->is_directory() || info->is_locked) return std::nullopt;
    return time_from_file_time(info->birth_time());
}

} // namespace

bool sync_root::is_known() const {
    if (!database_.is_open()) return false;
    const auto birth = birth_time_of(folder_.root());
    return birth && *birth == database_.get_root_birth() && (*birth != 0 || has_cache_folder());
}

sync_root::finding sync_root::check(bool is_starting) {
    if (is_known()) return finding::known;
    if (!birth_time_of(folder_.root())) return finding::missing;
    const bool is_free =
        database_.is_journal_empty() || (is_starting && has_cache_folder() && forget_journal());
    return is_free && take() ? finding::taken : finding::missing;
}

bool sync_root::has_cache_folder() const {
    const auto info = platform::get_file_info(folder_.root().append(cache_folder_name).utf8());
    return info && info->is_directory() && !info->is_link();
}

// In this order: without the root version, the service sends all its files again.
bool sync_root::forget_journal() {
    return database_.set_root_version(0) && database_.clear_journal();
}

// The time is read after the first write, since that changes it on an overlay file system.
bool sync_root::take() {
    const std::string cache = folder_.root().append(cache_folder_name).utf8();
    if (!has_cache_folder() && !platform::create_directory(cache)) {
        log_file_error("create", cache);
        return false;
    }
    const auto birth = birth_time_of(folder_.root());
    return birth && database_.set_root_birth(*birth);
}

} // namespace halvesta

#include "sync_engine/transfer/download/spare_folder.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/paths/path_filter.h"

#include <algorithm>
#include <unordered_set>

namespace halvesta {
namespace {

constexpr std::size_t id_length = 40;

// Returns true for the names of what the engine leaves here: downloads, copies, and unfinished ones.
bool is_spare_name(std::string_view name) {
    constexpr std::string_view copy = "copy", digits = "0123456789", hex_digits = "0123456789abcdef";
    if (name.starts_with(copy) && name != copy)
        return name.find_first_not_of(digits, copy.size()) == name.npos;
    return name.starts_with("~norvek") ||
           std::min(name.find_first_not_of(hex_digits), name.size()) == id_length;
}

// Returns true for the file with which cache_file_mgr finds out whether there is room. That happens on this
// thread, so one that is here now was left by a run that was killed.
bool is_room_file(const platform::directory_entry& entry) {
    return entry.name == "room" && entry.info.size == 0;
}

} // namespace

file_path spare_folder::path() const {
    return root_.folder().cache_folder();
}

bool spare_folder::prepare() {
    const auto info = platform::get_file_info(path().utf8());
    if (!info) return root_.create_folders(path());
    if (info->is_directory() && !is_left_out(*info)) return root_.is_present() && root_.may_use(path());
    platform::set_last_error(platform::already_exists);
    return false;
}

file_path spare_folder::download_path(const std::string& gcid) const {
    return path().append_ascii(hex_encode(gcid));
}

file_path spare_folder::new_copy_path() {
    return path().append_ascii("copy" + std::to_string(++copies_));
}

bool spare_folder::delete_others(const std::vector<std::string>& gcids, const std::vector<file_path>& files) {
    const std::string folder = path().utf8();
    const auto info = platform::get_file_info(folder);
    if (!info || !info->is_directory() || is_left_out(*info)) return true;
    const auto listing = platform::list_directory(folder);
    if (!listing) return true;

    std::unordered_set<std::string> needed; // names, or the ids with which they begin
    for (const std::string& gcid : gcids) needed.insert(hex_encode(gcid));
    for (const file_path& file : files) needed.insert(file.base_name().utf8());
    bool is_clean = true;
    for (const platform::directory_entry& entry : *listing) {
        const std::string name(entry.name);
        // It may be a folder of the user's that somebody has given this name.
        if (!is_spare_name(name) && !is_room_file(entry)) continue;
        if (entry.info.is_directory() || is_left_out(entry.info) || needed.contains(name)) continue;
        if (needed.contains(name.substr(0, id_length))) continue;
        if (name.starts_with('~') && !needed.empty()) continue; // a copy that is being made
        is_clean = false;
        if (!root_.is_present()) break;
        platform::delete_file(root_.folder().without_links(path().append_ascii(name)));
    }
    return is_clean;
}

} // namespace halvesta

#include "sync_engine/state/cache/path_clearer.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/cache/conflict_path.h"
#include "sync_engine/state/paths/path_filter.h"

#include <algorithm>

namespace halvesta {
namespace {

// A file's birth time is that of the kernel's last tick.
constexpr time_span longest_tick = span_from_milliseconds(10);

bool is_plain_file(const platform::file_info& info) {
    return !info.is_directory() && !is_left_out(info);
}

// Examines a file that was moved into the cache folder, which disk_view leaves out. The move may have created
// it anew, out of an overlay's lower layer or another volume. Then its birth time says nothing.
disk_view::sight look_at_kept(const sync_folder& folder, const file_path& kept, time_value move_start) {
    const auto info = platform::get_file_info(folder.without_links(kept));
    if (!info || !is_plain_file(*info)) return {presence::unknown, {}};
    disk_view::sight now{presence::file, file_util::file_info(*info)};
    if (now.info.birth_time >= move_start - longest_tick) now.info.birth_time = 0;
    return now;
}

bool is_open_for_writing(const sync_folder& folder, const file_path& file) {
    if (!platform::is_open_for_writing(folder.without_links(file))) return false;
    platform::set_last_error(platform::sharing_violation);
    return true;
}

// Returns the result of a change that has failed. What is in use, or has just moved or become a link, may be
// free soon. A full disk is told of elsewhere.
clear_result result_of_failure() {
    const std::uint32_t error = platform::last_error();
    const bool may_pass = error == platform::sharing_violation || error == platform::disk_full ||
                          error == platform::name_unresolvable || platform::means_missing(error);
    return may_pass ? clear_result::try_later : clear_result::refused;
}

// Returns true if the folder holds nothing but plain files with names that the filter accepts.
bool folder_holds_only(const platform::directory_listing& folder, bool (*filter)(std::u16string_view)) {
    return folder.complete() && std::ranges::all_of(folder, [&](const platform::directory_entry& entry) {
               if (entry.name == "." || entry.name == "..") return true;
               return entry.has_info && is_plain_file(entry.info) && filter(utf8_to_wide(entry.name));
           });
}

} // namespace

bool is_synced_version(const file_node& node, const disk_view::sight& now) {
    return node.local.state == local_state::synced && node.local.dir == dir_flag::file &&
           now.what == presence::file && node.local.describes(now.info) &&
           node.local.gcid.size() == no_content_id.size();
}

bool may_be_synced_version(const file_node& node, const disk_view::sight& now) {
    const local_record& local = node.local;
    const bool is_unnoticed =
        local.state == local_state::synced && local.dir == dir_flag::file && !local.describes(now.info);
    return (is_unnoticed || local.is_in_doubt()) && now.what == presence::file &&
           std::cmp_equal(local.size, now.info.size);
}

clear_result path_clearer::keep_copy(const file_node& node) {
    return clear(node.path, [&](const disk_view::sight& now, const file_path& file) {
        if (!is_synced_version(node, now)) return clear_result::differs;
        if (is_open_for_writing(root_.folder(), file)) return clear_result::try_later;
        const time_value start = time_now();
        const file_path kept = cache_.keep_copy(file, node.local.gcid);
        if (kept.empty()) return result_of_failure();
        // A program may have saved it or opened it since the look. No other can find it any more, so once
        // nobody has it open for writing, its size and times are final.
        const bool is_unchanged = !is_open_for_writing(root_.folder(), kept) &&
                                  is_synced_version(node, look_at_kept(root_.folder(), kept, start));
        return is_unchanged ? clear_result::removed : return_to_user(kept, file);
    });
}

clear_result path_clearer::move_aside(std::u16string_view path) {
    return clear(path, [&](const disk_view::sight&, const file_path& local) {
        return move_to_conflict_name(local, local) ? clear_result::moved_aside : result_of_failure();
    });
}

clear_result path_clearer::remove_local_folder(std::u16string_view path) {
    return clear(path, [&](const disk_view::sight& now, const file_path& folder) {
        if (now.what != presence::folder) return clear_result::differs;
        const auto listing = platform::list_directory(root_.folder().without_links(folder));
        if (!listing) return result_of_failure();
        if (!folder_holds_only(*listing, is_ignored_name)) return clear_result::not_empty;
        for (const platform::directory_entry& entry : *listing) {
            if (entry.info.is_directory()) continue; // "." and ".."
            const file_path file = folder.append_ascii(entry.name);
            if (is_open_for_writing(root_.folder(), file) || cache_.keep_copy(file, no_content_id).empty())
                return result_of_failure();
        }
        if (root_.remove_folder(folder)) return clear_result::removed;
        const bool has_new_files = platform::last_error() == platform::directory_not_empty;
        return has_new_files ? clear_result::not_empty : result_of_failure();
    });
}

clear_result path_clearer::clear(std::u16string_view path, const clear_action& action) {
    vorhelm_assert(path != u"/");
    const file_path local = root_.folder().make_local_path(path);
    const disk_view::sight now = disk_view(root_.folder()).look(path);
    clear_result result = clear_result::try_later;
    switch (now.what) {
    case presence::missing:
        result = root_.is_present() ? clear_result::missing : clear_result::try_later;
        break;
    case presence::ignored:
    case presence::left_out: result = clear_result::left_out; break;
    case presence::unknown: break;
    case presence::file:
    case presence::folder: result = action(now, local); break;
    }
    if (result >= clear_result::try_later)
        failures_.note_failure("making room at", path);
    else
        failures_.note_success(path);
    return result;
}

// Moves a file or folder to the first of its original path's conflict names that is free.
bool path_clearer::move_to_conflict_name(const file_path& from, const file_path& original) {
    platform::file_time time = platform::current_file_time();
    while (!root_.move(from, make_conflict_path(original, locale_, time))) {
        if (platform::last_error() != platform::already_exists) return false;
        time += platform::file_time_second;
    }
    return true;
}

// Moves a file that turned out to be the user's own back to its folder.
clear_result path_clearer::return_to_user(const file_path& kept, const file_path& original) {
    if (move_to_conflict_name(kept, original)) return clear_result::moved_aside;
    platform::write_debug_text(original.utf8() + " was saved while it was removed, and is now " +
                               kept.utf8() + ": " + last_error_text());
    return clear_result::removed;
}

} // namespace halvesta

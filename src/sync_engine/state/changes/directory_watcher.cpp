/*
 * Turns the notices of the folder watch into change records and scan jobs. The thread sleeps until
 * a notice arrives or, while the queue holds records, for 500 ms at most; then it translates what
 * has gathered and lets the queue pass on what is ready. Files and vanished items go through the
 * queue, while folders that appear or change go to the scan, which walks them on its own thread.
 */
#include "sync_engine/state/changes/directory_watcher.h"

#include "sync_engine/state/changes/dirtraverse.h"
#include "sync_engine/state/paths/path_filter.h"

#include <unordered_set>

namespace halvesta {
namespace {

using change = platform::folder_notice::change;

// In milliseconds.
constexpr std::uint32_t collection_time = 50; // so that a save is one record
constexpr std::uint32_t held_back_period = 500;

bool is_synced_name(const file_path& path) {
    return !is_ignored_name(path.base_name().text()) && !is_reserved_device_name(path);
}

// Returns true for something that had another synced name before. A rename that changes only the case of a
// name changes nothing.
bool is_renamed(const platform::folder_notice& notice) {
    // Going from "a.txt" to "A.TXT" is no rename here. Nor is leaving an ignored name: the record
    // is then not marked as written.
    return !notice.old_path.empty() && !platform::equal_ignoring_case(notice.old_path, notice.path) &&
           is_synced_name(file_path::from_utf8(notice.old_path));
}

} // namespace

directory_watcher::directory_watcher(const sync_folder& folder, platform::folder_watch& watch,
                                     dirtraverse& scan, record_callback on_records)
    : folder_(folder), watch_(watch), scan_(scan), on_records_(std::move(on_records)), queue_(folder) {
    if (watch_.event() != platform::handle::none) start(); // without notices, the scan does it all
}

void directory_watcher::run() {
    const platform::handle events[] = {stop_event(), watch_.event()};
    for (;;) {
        const auto woken =
            platform::wait_any(events, queue_.count() > 0 ? held_back_period : platform::infinite);
        if (woken.status == platform::wait_status::signalled) {
            // The pause is spent on the stop event, so a stop cuts it short. This wait also finds
            // out whether that event ended the one above.
            if (platform::wait(stop_event(), collection_time) == platform::wait_status::signalled) return;
            take_notices();
        }
        queue_.pass_on(on_records_);
    }
}

void directory_watcher::take_notices() {
    const std::vector<platform::folder_notice> notices = watch_.take();
    std::unordered_set<std::string_view> moved; // folders that are still synced, under another name
    // All notices are read before the first watch is removed. When "a" becomes "b", "a" is in the
    // set and its watch stays; when it gets an ignored name, the watch goes.
    for (const auto& notice : notices)
        if (notice.is_folder && !notice.old_path.empty() && is_synced_name(file_path::from_utf8(notice.path)))
            moved.insert(notice.old_path);
    for (const auto& notice : notices) {
        if (notice.is_folder && notice.what == change::vanished && !moved.contains(notice.path))
            watch_.remove(notice.path);
        note(notice);
    }
}

void directory_watcher::note(const platform::folder_notice& notice) {
    if (notice.what == change::lost) return scan_.scan_all();
    const file_path local = file_path::from_utf8(notice.path);
    if (is_ignored_name(local.base_name().text())) return;
    std::u16string path = folder_.to_server_path(local);
    const bool is_new_name = notice.what == change::appeared && is_renamed(notice);
    // A vanished folder leaves nothing to walk, so it becomes a record like a file.
    if (!notice.is_folder || notice.what == change::vanished) {
        const bool is_written = notice.what == change::written;
        queue_.push({.path = std::move(path), .is_written = is_written || is_new_name},
                    is_written ? change_queue::urgency::being_written : change_queue::urgency::ready);
    } else if (notice.what == change::appeared) {
        scan_.scan(std::move(path), is_new_name);
    } else {
        scan_.check_access(std::move(path));
    }
}

} // namespace halvesta

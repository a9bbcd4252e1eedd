/*
 * Other threads queue jobs, and one thread performs them in order. A walk keeps a stack of
 * folders: it takes the last one, watches and lists it, compares the entries with the child nodes
 * in the tree, and pushes the subfolders. Differences gather as records that go to the listener in
 * batches. Folders whose changes would go unnoticed are collected on the way and walked again by a
 * later job. The lock guards only the queue; the state of the walk belongs to the thread and needs
 * none.
 */
#include "sync_engine/state/changes/dirtraverse.h"

#include "platform/error.h"
#include "platform/files/volume.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/paths/path_filter.h"
#include "sync_engine/state/paths/server_path.h"

#include <unordered_map>

namespace halvesta {
namespace {

constexpr std::size_t records_per_message = 500;
constexpr int items_between_pauses = 200; // each of 1 ms
constexpr std::int32_t rows_per_part = 1000;
constexpr std::uint32_t pause_after_part = 10; // in milliseconds

struct name_hash {
    // Names that names_equal takes for equal must get the same hash, or the map would miss them.
    // So "A" and "a" both mix in "a".
    std::size_t operator()(std::u16string_view name) const {
        std::size_t hash = 14695981039346656037u; // FNV-1a
        for (const char16_t c : name) hash = (hash ^ ascii_to_lower(c)) * 1099511628211u;
        return hash;
    }
};
struct names_equal {
    bool operator()(std::u16string_view a, std::u16string_view b) const {
        return std::ranges::equal(a, b, chars_equal_ignoring_case);
    }
};

bool is_shared(const std::string& root) {
    const auto volume = platform::get_volume_info(root);
    return volume && volume->is_shared;
}

std::u16string join(const std::u16string& folder, std::u16string_view name) {
    std::u16string path = folder;
    // The root already ends with a slash: "/" and "a" give "/a", "/a" and "b" give "/a/b".
    if (!path.ends_with(u'/')) path += u'/';
    return path += name;
}

} // namespace

// A folder's entries without those of ignored names.
struct dirtraverse::folder_content {
    struct entry {
        std::u16string name;
        file_util::file_info info;
        bool is_settled = false;  // nothing to report
        bool is_left_out = false; // nor to enter
        std::u16string own_path;  // of its node, which may have another file that differs in case
    };
    bool is_complete; // no name was omitted
    std::vector<entry> entries;
    // Keys and values point into the entries, so that vector must not reallocate once the first
    // one is in the map.
    std::unordered_map<std::u16string_view, entry*, name_hash, names_equal> by_name;
};

dirtraverse::dirtraverse(const sync_folder& folder, SyncDatabase& database, sync_state& state,
                         platform::folder_watch& watch, scan_listener& listener)
    : folder_(folder), database_(database), state_(state), watch_(watch), listener_(listener) {
    start();
}

void dirtraverse::load_journal() {
    add({task::load, {}});
}

void dirtraverse::scan_all() {
    add({task::scan_all, u"/"});
}

void dirtraverse::scan(std::u16string path, bool is_renamed) {
    add({task::scan, std::move(path), is_renamed});
}

void dirtraverse::check_access(std::u16string path) {
    add({task::check_access, std::move(path)});
}

void dirtraverse::scan_unwatched() {
    add({task::scan_unwatched, {}});
}

// One that still waits will see all that has happened so far, so it is not added again.
void dirtraverse::add(job next) {
    {
        const std::lock_guard guard(lock_);
        if (const auto same = waiting_.find({next.what, next.path}); same != waiting_.end()) {
            // A plain scan of "/a" that waits becomes a renamed one if either request says so;
            // otherwise its files might not count as written.
            same->second->is_renamed |= next.is_renamed;
            return;
        }
        if (next.what != task::scan_unwatched) ++pending_;
        if (next.what == task::scan_all) ++full_scans_;
        // A deque keeps its other elements in place when one is added at the back or taken from
        // the front. So the pointer and the view of the path in waiting_ hold until this job is
        // taken out.
        job& added = jobs_.emplace_back(std::move(next));
        waiting_.emplace(std::pair(added.what, std::u16string_view(added.path)), &added);
    }
    platform::set_event(wake_.get());
}

std::optional<dirtraverse::job> dirtraverse::next_job() {
    const std::lock_guard guard(lock_);
    if (jobs_.empty()) return std::nullopt;
    // The key is a view of the job's path, so it must go before the job is moved. From here on an
    // equal request is queued anew, since the running job may already be past what has changed.
    waiting_.erase({jobs_.front().what, jobs_.front().path});
    job next = std::move(jobs_.front());
    jobs_.pop_front();
    return next;
}

void dirtraverse::run() {
    const platform::handle events[] = {stop_event(), wake_.get()};
    while (platform::wait_any(events).index != 0) {
        // Several jobs may have set the event before the thread woke, so the queue is emptied each
        // time.
        while (const auto next = next_job()) {
            const std::uint64_t start = platform::tick64();
            perform(*next);
            if (is_stopping()) return;
            const std::uint64_t end = platform::tick64();
            // A job that ran from tick 1000 to 4000 puts the next unwatched scan off until 7000,
            // so such scans take up at most about half the time.
            unwatched_due_ = std::max(unwatched_due_, end + (end - start));
            if (next->what != task::scan_unwatched) --pending_;
        }
    }
}

void dirtraverse::perform(const job& next) {
    problems_.clear();
    switch (next.what) {
    case task::load: return load();
    case task::scan: return walk(next.path, next.is_renamed);
    case task::check_access:
        // Equal values mean a change: readable now but listed as unreadable, or unreadable and not
        // yet listed.
        if (is_readable(next.path) == unreadable_.contains(next.path)) walk(next.path, false);
        return;
    case task::scan_unwatched:
        if (platform::tick64() < unwatched_due_) return;
        if (!is_readable(u"/")) later_.insert(u"/"); // its permissions change without a notice
        // The set is taken out first, because each walk puts back what still gives no notices.
        for (const std::u16string& path : std::exchange(later_, {})) walk(path, false);
        return;
    case task::scan_all:
        later_.clear();
        watch_.remove(folder_.root().utf8());
        walk(u"/", false);
        // The count falls before the call, because the listener asks is_scanning_all() in response
        // and must not find this scan still counted.
        --full_scans_;
        if (!is_stopping()) listener_.on_scan_done();
        return;
    }
}

// What cannot be read is missing from the tree. Then the scan takes it for new, which deletes nothing.
void dirtraverse::load() {
    std::vector<path_key> waiting;
    std::int64_t last_id = 0;
    for (bool is_last = false; !is_last;) {
        std::vector<file_node> nodes;
        nodes.reserve(rows_per_part);
        const bool is_read = database_.read_journal(nodes, last_id, rows_per_part);
        // A closed database ends the load without a result. If reading fails while it is open, the
        // rows read so far are kept and the load ends normally.
        if (!is_read && !database_.is_open()) return listener_.on_loaded(std::nullopt);
        // A part that is not full is the last: 2500 rows come as 1000, 1000 and 500, while 2000
        // rows need a third, empty read.
        is_last = !is_read || nodes.size() < rows_per_part;
        const std::vector<path_key> keys = state_.load(std::move(nodes));
        waiting.insert(waiting.end(), keys.begin(), keys.end());
        if (platform::wait(stop_event(), pause_after_part) == platform::wait_status::signalled) return;
    }
    listener_.on_loaded(std::move(waiting));
}

void dirtraverse::walk(const std::u16string& path, bool is_renamed) {
    debug_assert(!is_walking());
    is_renamed_ = is_renamed;
    if (path != u"/") report(path);
    // This also examines the folders above, so a path below a link is not entered. A missing path
    // is only reported.
    const presence what = disk_view(folder_).look(path).what;
    if (what == presence::folder) places_.push_back({path});
    if (what == presence::unknown || what == presence::left_out) later_.insert(path);
    while (!places_.empty() && !is_stopping()) {
        place next = std::move(places_.back());
        places_.pop_back();
        scan_folder(std::move(next));
    }
    places_.clear();
    flush();
}

// Returns true if the folder can be listed, and what is in it examined.
bool dirtraverse::is_readable(const std::u16string& path) const {
    const auto itself = platform::list_directory(folder_.make_local_path(path).utf8(), ".");
    return itself && (*itself)[0].has_info;
}

// Returns the outermost folder that keeps this one from being read. It may have been closed a moment ago.
std::u16string dirtraverse::find_unreadable(std::u16string path) const {
    // If "/a" is closed, "/a/b/c" climbs to "/a/b" and then "/a", and stops there because "/" is
    // readable. If the root is closed too, the result is "/".
    for (std::u16string parent; path != u"/"; path = std::move(parent)) {
        parent = parent_path(path);
        if (is_readable(parent)) break;
    }
    return path;
}

void dirtraverse::scan_folder(place folder) {
    // Only the outermost folder is stored, since walking it again covers all below. The subfolders
    // inherit the mark when they are pushed.
    const auto remember = [&] {
        if (!std::exchange(folder.is_remembered, true)) later_.insert(folder.path);
    };
    const std::string local = folder_.make_local_path(folder.path).utf8();
    using platform::folder_watch;
    const auto if_link = folder.path == u"/" ? folder_watch::if_link::follow : folder_watch::if_link::refuse;
    // Set before the listing, so that a change made in between still gives a notice.
    const bool is_watched = watch_.add(local, if_link);
    // The error is read at once, before another call replaces it. If access was denied here but
    // the listing succeeds, the folder was opened in between; that is no lack of watches.
    const bool was_closed = !is_watched && platform::last_error() == platform::access_denied; // until now
    const auto listing = platform::list_directory(local);
    if (!listing) {
        if (!platform::means_missing(platform::last_error()))
            note_access(find_unreadable(folder.path), false);
        return remember();
    }
    if (!is_watched) {
        if (!was_closed) note_problem(scan_problem::unwatched, folder.path);
        remember();
    }
    if (folder.path == u"/" && is_shared(local)) remember();
    if (!listing->complete()) note_problem(scan_problem::unnameable, folder.path);

    folder_content content = read(folder.path, *listing);
    const bool is_readable = std::ranges::all_of(*listing, &platform::directory_entry::has_info);
    note_access(folder.path, is_readable);
    if (!is_readable) remember();
    compare(folder.path, content);
    for (const auto& entry : content.entries) {
        if (entry.is_left_out) continue;
        const bool has_own_path = !entry.own_path.empty();
        // A settled folder is still entered, because its own entry says nothing about changes
        // deeper down.
        if (entry.is_settled && !entry.info.is_directory) continue;
        std::u16string path = has_own_path ? entry.own_path : join(folder.path, entry.name);
        if (!entry.is_settled) report(path);
        const bool is_folder =
            has_own_path ? disk_view(folder_).look(path).what == presence::folder : entry.info.is_directory;
        if (is_folder) places_.push_back({std::move(path), folder.is_remembered});
    }
}

dirtraverse::folder_content dirtraverse::read(const std::u16string& folder,
                                              const platform::directory_listing& listing) {
    const file_path local = folder_.make_local_path(folder);
    folder_content content{.is_complete = listing.complete()};
    content.entries.reserve(listing.size()); // the map refers to the entries
    content.by_name.reserve(listing.size());
    for (const platform::directory_entry& found : listing) {
        pause_between_items();
        std::u16string name = platform::to_utf16(found.name);
        if (name == u"." || name == u".." || is_ignored_name(name)) continue;
        const bool is_refused = is_left_out(found.info) || is_reserved_device_name(local.append(name));
        if (is_refused) note_problem(scan_problem::left_out, join(folder, name));
        if (found.info.is_mount_point)
            later_.insert(join(folder, name)); // nothing reports when it is unmounted
        auto& entry = content.entries.emplace_back(std::move(name), file_util::file_info(found.info));
        // It stays in the map although it is left out, so compare() finds it and does not report
        // its node as lacking.
        entry.is_left_out = is_refused || !found.has_info;
        // Of two names that differ only in case, the first is kept in the map. The other remains
        // unsettled and is reported.
        content.by_name.emplace(entry.name, &entry);
    }
    return content;
}

// Settles the entries that are as their nodes say, and reports the nodes that have no entry.
void dirtraverse::compare(const std::u16string& folder, folder_content& content) {
    const change_record record{.path = {}, .is_written = is_renamed_, .is_scanned = true};
    std::vector<std::u16string> lacking;
    const file_tree& tree = state_.tree();
    const path_key key = make_path_key(folder);
    {
        // Lacking paths are copied and reported after the lock is released, because report() may
        // call the listener.
        const auto guard = tree.lock();
        const file_node* const node = tree.find(key);
        // Without a node nothing is settled, so every entry that is not left out is reported.
        if (!node) return;
        tree.for_each_child(*node, [&](const file_node& child) {
            const std::u16string_view name = last_name(child.path);
            const auto found = content.by_name.find(name);
            if (found == content.by_name.end()) {
                // A node already known to be gone, with nothing below it, is no news.
                if (was_present(child) || tree.has_children(child)) lacking.push_back(child.path);
                return;
            }
            auto& entry = *found->second;
            // If names were omitted, the node's exact name may be among them, so its path is
            // examined on its own. Otherwise "A" and "a" are the same item. A file whose node
            // still has children is not settled, since those must go.
            if (entry.name != name && !content.is_complete)
                entry.own_path = child.path;
            else
                entry.is_settled = !is_change(record, child, entry.info) &&
                                   (entry.info.is_directory || !tree.has_children(child));
        });
    }
    for (std::u16string& path : lacking) report(std::move(path));
}

void dirtraverse::report(std::u16string path) {
    records_.push_back({.path = std::move(path), .is_written = is_renamed_, .is_scanned = true});
    if (records_.size() == records_per_message) flush();
}

void dirtraverse::flush() {
    if (!records_.empty()) listener_.on_records(std::exchange(records_, {}));
}

void dirtraverse::note_problem(scan_problem what, const std::u16string& path) {
    if (problems_.insert(what).second) listener_.on_problem(what, path);
}

void dirtraverse::note_access(const std::u16string& path, bool is_readable) {
    // Only a change of state is told: a folder that stays unreadable through many scans is
    // reported once.
    if (is_readable && unreadable_.erase(path) > 0) listener_.on_readable(path);
    if (!is_readable && unreadable_.insert(path).second) listener_.on_problem(scan_problem::unreadable, path);
}

void dirtraverse::pause_between_items() {
    // The count runs on across folders, so many small ones pause as often as one large one.
    if (++items_ < items_between_pauses) return;
    items_ = 0;
    platform::wait(stop_event(), 1);
}

} // namespace halvesta

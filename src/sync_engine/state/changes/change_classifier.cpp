#include "sync_engine/state/changes/change_classifier.h"

#include "plugin_support/base/assertion.h"
#include "sync_engine/state/paths/server_path.h"

#include <unordered_set>

namespace halvesta {
namespace {

constexpr std::size_t records_per_slice = 500;

} // namespace

struct change_classifier::slice {
    explicit slice(const sync_folder& folder) : disk(folder) {}

    disk_view disk;
    std::vector<task> records; // as they were before
    std::vector<path_key> removed;
    std::vector<local_entry> changed;
    std::vector<path_key> changed_keys;
    std::unordered_set<path_key, path_key::hash> keys; // of all these
    outcome result;
};

change_classifier::change_classifier(const sync_folder& folder, sync_state& state, root_check is_root_known,
                                     overtaken_callback on_overtaken)
    : folder_(folder), state_(state), is_root_known_(std::move(is_root_known)),
      on_overtaken_(std::move(on_overtaken)), busy_(folder) {}

void change_classifier::add(std::vector<change_record> records) {
    for (change_record& record : records) {
        debug_assert(record.path.starts_with(u'/'));
        records_.push_back({std::move(record)});
    }
}

void change_classifier::add_waiting() {
    if (records_.empty()) add(busy_.records());
}

change_classifier::outcome change_classifier::classify_slice() {
    slice now(folder_);
    now.result.is_scanned = !records_.empty() && records_.front().is_scanned;
    for (std::size_t count = 0; count < records_per_slice && !records_.empty(); ++count) {
        if (records_.front().is_scanned != now.result.is_scanned) break;
        task next = std::move(records_.front());
        records_.pop_front();
        now.records.push_back(next);
        if (!examine(std::move(next), now)) break;
    }
    // What was seen without the root counts for nothing, and a scan does not repeat what notices have said.
    if (!now.records.empty() && !is_root_known_()) {
        records_.insert(records_.begin(), now.records.begin(), now.records.end());
        return {.is_root_missing = true};
    }
    if (now.keys.empty()) return std::move(now.result);
    confirm_removals(now);
    store(now);
    return std::move(now.result);
}

change_classifier::place change_classifier::find_place(std::u16string_view path) const {
    place found{.path = std::u16string(path), .key = make_path_key(path)};
    const file_node* nearest = found.node = state_.tree().find(found.key);
    while (!nearest) {
        path = parent_path(path);
        nearest = state_.tree().find(make_path_key(path));
    }
    found.path.replace(0, path.size(), nearest->path);
    return found;
}

// Returns false, and keeps the record, if the slice has changed the same path already and must be stored
// first.
bool change_classifier::examine(task next, slice& now) {
    const place at = find_place(next.path);
    if (now.keys.contains(at.key)) {
        records_.push_front(std::move(next));
        return false;
    }
    const disk_view::sight& seen = now.disk.look(at.path);
    // What was written may be a hidden file.
    if (next.path != at.path && now.disk.look(next.path).info.creation_time != seen.info.creation_time)
        next.is_written = false;
    if (busy_.must_wait(next, at.key, at.node, seen)) return true;

    const bool is_there = seen.what == presence::file || seen.what == presence::folder;
    const bool is_hidden = seen.what == presence::left_out &&
                           (at.node || now.disk.look(parent_path(at.path)).what == presence::left_out);
    if (is_hidden || seen.what == presence::unknown) now.result.unknown.push_back(next.path);
    if (seen.what == presence::left_out) {
        if (now.result.left_out.empty()) now.result.left_out = next.path;
        return true;
    }
    if (!is_there && seen.what != presence::missing) return true;

    if (seen.what == presence::folder && !next.is_scanned) now.result.folders.push_back(at.path);
    if (at.node && seen.what != presence::folder && put_content_first(*at.node, next, now)) return true;
    if (!is_there) {
        if (!at.node || !was_present(*at.node)) return true;
        now.removed.push_back(at.key);
    } else {
        if (at.node && !is_change(next, *at.node, seen.info)) return true;
        now.changed.push_back({.path = at.path,
                               .dir = seen.info.is_directory ? dir_flag::directory : dir_flag::file,
                               .size = static_cast<std::int64_t>(seen.info.size),
                               .mtime = seen.info.last_modified,
                               .ctime = seen.info.birth_time});
        now.changed_keys.push_back(at.key);
    }
    now.keys.insert(at.key);
    return true;
}

// Returns false if nothing below the node is still to be removed. Otherwise the records of that come next,
// and then this one again. If something is left even then, it was kept for a reason, and the record is
// dropped.
bool change_classifier::put_content_first(const file_node& node, task& next, const slice& now) {
    std::vector<task> content = find_content(node, now);
    if (content.empty()) return false;
    if (std::exchange(next.is_content_done, true)) return true;
    records_.push_front(std::move(next));
    records_.insert(records_.begin(), std::move_iterator(content.begin()), std::move_iterator(content.end()));
    return true;
}

// Returns a record for each node below this one that is still to be removed.
std::vector<change_classifier::task> change_classifier::find_content(const file_node& node,
                                                                     const slice& now) const {
    std::vector<task> content;
    for (const path_key& key : state_.tree().collect_subtree(node)) {
        const file_node& below = *state_.tree().find(key);
        if (was_present(below) && !now.keys.contains(key))
            content.push_back({{.path = below.path, .is_scanned = now.result.is_scanned}});
    }
    return content;
}

// A folder may have become a link or a mount point just before a path in it was looked at. So what seems to
// be gone counts only if it is still gone in a new view, which looks at the folders again.
void change_classifier::confirm_removals(slice& now) const {
    disk_view again(folder_);
    std::erase_if(now.removed, [&](const path_key& key) {
        const std::u16string& path = state_.tree().find(key)->path;
        const bool is_gone = again.look(path).what == presence::missing;
        if (!is_gone) now.result.unknown.push_back(path);
        return !is_gone;
    });
}

void change_classifier::store(slice& now) {
    std::vector<path_key>& keys = now.result.changed;
    keys = now.removed;
    keys.insert(keys.end(), now.changed_keys.begin(), now.changed_keys.end());
    std::vector<path_key> overtaken;
    for (const path_key& key : keys)
        if (const file_node* const node = state_.tree().find(key); node && node->local.is_pending())
            overtaken.push_back(key);
    if (!overtaken.empty()) on_overtaken_(overtaken);
    // A failure is logged by the store, and the next start finds the difference again.
    if (!now.removed.empty()) state_.store_local_removals(now.removed);
    if (!now.changed.empty()) state_.store_local_changes(now.changed);
}

} // namespace halvesta

#include "sync_engine/session/sync/remote_changes.h"

#include "plugin_support/base/assertion.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/paths/path_filter.h"
#include "sync_engine/state/paths/server_path.h"

#include <algorithm>

namespace halvesta {
namespace {

enum timer : std::uint32_t { timer_remote_queue = 407 };
constexpr std::uint32_t queue_period = 1000; // in milliseconds
constexpr std::size_t paths_per_run = 200;
constexpr std::size_t max_name_length = 255; // in bytes

bool is_acceptable_name(std::u16string_view name) {
    return !name.empty() && name != u"." && name != u".." && name.find(u'\0') == name.npos &&
           name.find(u'\\') == name.npos && wide_to_utf8(name).size() <= max_name_length &&
           !is_ignored_name(name);
}

bool has_content(const server_change& change) {
    return !change.is_folder && change.size > 0;
}

dir_flag kind_of(const server_change& change) {
    return change.is_folder ? dir_flag::directory : dir_flag::file;
}

} // namespace

pending_details held_after(const server_change& change) {
    if (change.kind == entry_removed) return {};
    return {has_content(change) ? change.content_hash : no_content_id, kind_of(change)};
}

pending_details held_before(const server_change& removal) {
    return {removal.is_folder ? no_content_id : removal.content_hash, kind_of(removal)};
}

remote_changes::remote_changes(SyncDatabase& database, guarded_folder& root, path_clearer& clearer,
                               sync_state& state, icon_listener& icons, user_notices& notices,
                               problem_notices& problems, listener& owner)
    : database_(database), root_(root), clearer_(clearer), state_(state), icons_(icons), notices_(notices),
      problems_(problems), owner_(owner) {}

void remote_changes::start() {
    restart_timer(timer_remote_queue, queue_period, true);
}

void remote_changes::clear() {
    queue_.clear();
    waiting_.clear();
}

void remote_changes::add_pending_paths(const std::vector<path_key>& keys) {
    queue_.insert(queue_.end(), keys.begin(), keys.end());
}

void remote_changes::try_again(const std::vector<path_key>& keys) {
    waiting_.insert(waiting_.end(), keys.begin(), keys.end());
}

bool remote_changes::apply(const update_answer& update) {
    const std::vector<server_entry> entries = accept(update);
    const std::int32_t version = std::max(update.root_version, state_.known_version());
    if (!state_.store_server_changes(entries, version)) return false;
    for (const server_entry& entry : entries) queue_.push_back(make_path_key(entry.path));
    return true;
}

// Returns what the engine takes over, the content of a folder before the folder.
std::vector<server_entry> remote_changes::accept(const update_answer& update) {
    std::vector<std::int32_t> urls;
    for (const std::string& url : update.urls) urls.push_back(database_.index_of_url(url));
    const auto url_index = [&](std::size_t position) {
        return position < urls.size() && urls[position] >= 0 ? urls[position] : state_.url_index();
    };

    std::vector<server_entry> entries;
    bool is_reported = false;
    for (const server_change& change : update.changes) {
        if (change.path == u"/" || (change.kind != entry_changed && change.kind != entry_removed)) continue;
        const bool is_removed = change.kind == entry_removed;
        if (!is_acceptable(change)) {
            if (!is_removed && !std::exchange(is_reported, true))
                problems_.notify(text_id::not_installed, change.path);
            continue;
        }
        const file_node* const node = state_.tree().find(make_path_key(change.path));
        if (is_removed && !node) continue;
        if (node && is_done_already(change, *node)) continue;
        if (node && node->server.state != server_state::none) owner_.cancel_download(node->key);
        entries.push_back({.path = node ? node->path : change.path,
                           .is_removed = is_removed,
                           .dir = kind_of(change),
                           .size = has_content(change) ? static_cast<std::int64_t>(change.size) : 0,
                           .gcid = has_content(change) ? change.content_hash : no_content_id,
                           .url_index = url_index(change.url_position)});
    }
    std::ranges::stable_sort(entries, std::greater(), [](const server_entry& e) { return e.path.size(); });
    return entries;
}

// Whatever the service sends, it must name a place inside the sync root that this computer and all others can
// have.
bool remote_changes::is_acceptable(const server_change& change) const {
    if (!change.path.starts_with(u'/') || (has_content(change) && change.content_hash.size() != 20))
        return false;
    if (is_reserved_device_name(root_.folder().make_local_path(change.path))) return false;
    for (std::u16string_view path = change.path; path != u"/"; path = parent_path(path)) {
        const std::u16string_view name = path.substr(path.rfind(u'/') + 1);
        if (!is_acceptable_name(name) || is_reserved_device_name(file_path(std::u16string(name))))
            return false;
    }
    return true;
}

// Returns true if the path is here what it is on the service, or if a local change is on its way there that
// was made to this very version. What is new here is so for a removal: it is not what was removed there.
bool remote_changes::is_done_already(const server_change& change, const file_node& node) const {
    if (node.server.state != server_state::none) return false;
    const local_record& local = node.local;
    if (change.kind == entry_removed) return local.is_pending() && local.details->old_gcid.empty();
    if (local.is_waiting()) return local.details == held_after(change);
    return local.state == local_state::synced && pending_details{local.gcid, local.dir} == held_after(change);
}

void remote_changes::on_timeout(std::uint32_t) {
    if (size() > 0 && owner_.is_root_present()) apply_remote_queue();
}

void remote_changes::apply_remote_queue() {
    outcome all;
    for (std::size_t count = 0; count < paths_per_run && size() > 0; ++count) {
        std::deque<path_key>& next = queue_.empty() ? waiting_ : queue_;
        const path_key key = next.front();
        next.pop_front();
        const file_node* const node = state_.tree().find(key);
        if (!node) continue;
        if (node->server.state == server_state::changed) all.downloads.push_back(key);
        if (node->server.state == server_state::removed) apply_removal(*node, all);
    }
    try_again(all.to_retry);
    forget(std::move(all.forgotten));
    report_removals(all.removed);
    if (!all.downloads.empty()) owner_.download(all.downloads);
}

void remote_changes::forget(std::vector<path_key> keys) {
    if (keys.empty()) return;
    if (!root_.flush()) return try_again(keys);
    std::vector<std::u16string> paths;
    std::erase_if(keys, [&](const path_key& key) {
        const std::u16string& path = state_.tree().find(key)->path;
        if (root_.is_flushed(path)) {
            paths.push_back(path);
            return false;
        }
        waiting_.push_back(key);
        return true;
    });
    owner_.cancel_transfers(keys);
    state_.store_server_removals(keys);
    owner_.look_again(paths);
}

// What stands on the disk decides how the path is removed. What stays is forgotten too, and is then new.
void remote_changes::apply_removal(const file_node& node, outcome& all) {
    switch (remove_from_disk(node)) {
    case clear_result::removed:
    case clear_result::moved_aside:
        problems_.forget(text_id::not_removed, node.path);
        if (!is_lock_name(last_name(node.path)))
            all.removed.push_back(root_.folder().make_local_path(node.path).text());
        break;
    case clear_result::not_empty: {
        // The folder waits for the removals below it.
        bool waits = false;
        state_.tree().for_each_child(
            node, [&](const file_node& child) { waits |= child.server.state == server_state::removed; });
        if (!waits) break;
        all.to_retry.push_back(node.key);
        return;
    }
    case clear_result::refused:
        state_.set_removal_refused(node.key);
        report_refusal(node);
        [[fallthrough]];
    case clear_result::try_later: all.to_retry.push_back(node.key); return;
    case clear_result::missing:
    case clear_result::differs:
    case clear_result::left_out: break;
    }
    all.forgotten.push_back(node.key);
}

clear_result remote_changes::remove_from_disk(const file_node& node) {
    vorhelm_assert(node.server.state == server_state::removed);
    const clear_result result = clearer_.keep_copy(node);
    if (result != clear_result::differs) return result;
    const disk_view::sight now = disk_view(root_.folder()).look(node.path);
    if (now.what == presence::folder) return clearer_.remove_local_folder(node.path);
    if (!may_be_synced_version(node, now)) return result;
    if (!node.local.is_in_doubt()) owner_.look_again({node.path});
    return clear_result::try_later;
}

// Names the uppermost folder that the service has removed with the path: what is left in it is in the way.
// All of them show that they have failed.
void remote_changes::report_refusal(const file_node& node) {
    const file_node* top = &node;
    std::vector<icon_listener::path_state> left;
    for (const file_node* at = top; at && at->server.state == server_state::removed;
         at = state_.tree().parent_of(*at)) {
        left.emplace_back(at->path, file_state::failed);
        top = at;
    }
    icons_.set_states(std::move(left));
    problems_.notify(text_id::not_removed, top->path);
}

void remote_changes::report_removals(const std::vector<std::u16string>& paths) {
    if (paths.size() == 1) notices_.notify_file_removed(paths[0]);
    if (paths.size() > 1) notices_.notify_files_removed(paths.size());
}

} // namespace halvesta

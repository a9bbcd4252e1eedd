#include "sync_engine/state/tree/sync_state.h"

#include "platform/threads/clock.h"
#include "plugin_support/framework_client/frame_thread.h"
#include "sync_engine/base/request_guid.h"

#include <algorithm>
#include <deque>

namespace halvesta {
namespace {

// So that a write that fails again costs little, however many rows are owed.
constexpr std::size_t owed_rows_at_once = 1000;

icon_listener::path_state icon_of(const file_node& node) {
    return {node.path, overlay_state(node)};
}

// Returns what the service holds, as far as is known, before the node's next local change. Details that are
// set already go back to the last version that the service is known to have.
pending_details held_version(const local_record& local, dir_flag next) {
    if (local.details) return *local.details;
    if (local.state == local_state::synced) return {local.gcid, local.dir};
    return {.dir = next};
}

// Returns the contents with which the file is still the version that was synced last, if any. What follows a
// change that may have been committed is a change too, however equal the file is: the news of the first one
// would undo it.
std::vector<std::string> unedited_gcids(const local_record& known, const local_entry& found) {
    if (known.dir != dir_flag::file || found.dir != dir_flag::file || known.size != found.size) return {};
    if (known.state == local_state::synced) return {known.gcid};
    return known.unedited_gcids;
}

// Returns true if the file may be the version of the service that waits for this path: a crash may have come
// between installing it and recording that. It never is the same file as the version before.
bool may_be_installed(const file_node& node, const local_entry& found) {
    const server_record& awaited = node.server;
    const bool has_its_size = awaited.state == server_state::changed && awaited.dir == dir_flag::file &&
                              found.dir == dir_flag::file && awaited.size == found.size;
    return has_its_size && (unedited_gcids(node.local, found).empty() || node.local.ctime != found.ctime);
}

// Returns true if the next change replaces one that was under way, or that has itself replaced such a one.
bool has_overtaken(const local_record& known) {
    return known.is_pending() && (known.has_overtaken || known.under_way_since != 0);
}

void set_synced(local_record& local) {
    local.state = local_state::synced;
    local.block_list = {}; // only an upload needs it, and most files are synced
    local.action_id.clear();
    local.details.reset();
}

// Decides, now that the content is known, whether the file was edited at all.
void settle_doubt(local_record& local) {
    const std::vector<std::string> unedited = std::exchange(local.unedited_gcids, {});
    if (std::ranges::find(unedited, local.gcid) != unedited.end()) set_synced(local);
}

// Returns true for a path below the root. What a damaged row names instead may lead to the root itself, or to
// another file.
bool is_path_of_row(std::u16string_view path) {
    return path.starts_with(u'/') && !path.ends_with(u'/') && path.find(u"//") == path.npos;
}

// The next start takes a change without details for synced, and results find a change by its id.
void check_record(const local_record& local) {
    debug_assert(local.details.has_value() == local.is_waiting());
    debug_assert(!local.action_id.empty() || !local.is_waiting());
    debug_assert(!local.may_be_synced() || local.is_pending());
}

// Returns true if anything below the folder is not recorded as removed.
bool has_content_left(const file_tree& tree, const file_node& folder) {
    bool is_left = false;
    tree.for_each_child(folder, [&](const file_node& child) {
        is_left |= child.local.is_pending() || child.local.state == local_state::synced ||
                   has_content_left(tree, child);
    });
    return is_left;
}

} // namespace

std::vector<path_key> sync_state::load(std::vector<file_node> nodes) {
    std::vector<path_key> waiting;
    std::vector<icon_listener::path_state> states;
    for (file_node& loaded : nodes) {
        if (!is_path_of_row(loaded.path)) continue;
        const auto guard = tree_.lock();
        debug_assert(!has_operated_);
        file_node& node = tree_.find_or_create(loaded.path);
        node.local = std::move(loaded.local);
        node.server = std::move(loaded.server);
        if (node.local.is_waiting()) waiting.push_back(node.key);
        states.push_back(icon_of(node));
    }
    icons_.set_states(std::move(states));
    return waiting;
}

void sync_state::clear() {
    std::vector<std::u16string> paths;
    for (const path_key& key : tree_.collect_subtree(tree_.root())) paths.push_back(tree().find(key)->path);
    {
        const auto guard = begin_operation();
        tree_.clear();
    }
    owed_.clear();
    icons_.remove_states(std::move(paths));
}

bool sync_state::store_local_changes(std::span<const local_entry> entries) {
    std::vector<path_key> changed;
    {
        const auto guard = begin_operation();
        for (const local_entry& entry : entries) {
            debug_assert(entry.path != u"/");
            file_node& node = tree_.find_or_create(entry.path);
            const bool has_content = entry.dir == dir_flag::file && entry.size > 0;
            const bool is_installed = may_be_installed(node, entry);
            std::vector<std::string> unedited = unedited_gcids(node.local, entry);
            if (is_installed) unedited.push_back(node.server.gcid);
            node.local = {.state = local_state::pending,
                          .dir = entry.dir,
                          .url_index = url_index_,
                          .size = entry.size,
                          .mtime = entry.mtime,
                          .ctime = entry.ctime,
                          .gcid = has_content ? "" : no_content_id,
                          .action_id = make_request_guid(),
                          .details = is_installed ? pending_details{node.server.gcid, node.server.dir}
                                                  : held_version(node.local, entry.dir),
                          .unedited_gcids = std::move(unedited),
                          .has_overtaken = has_overtaken(node.local)};
            if (!has_content) settle_doubt(node.local);
            changed.push_back(node.key);
        }
    }
    return save(changed, store_error_code::put_local_entries);
}

bool sync_state::store_local_removals(std::span<const path_key> keys) {
    std::vector<path_key> changed;
    {
        const auto guard = begin_operation();
        for (const path_key& key : keys) {
            file_node* const node = tree_.find(key);
            if (!node || node->local.state == local_state::none || node->local.state == local_state::removed)
                continue;
            debug_assert(!has_content_left(tree_, *node));
            node->local = {.state = local_state::removed,
                           .url_index = node->local.url_index,
                           .action_id = make_request_guid(),
                           .details = held_version(node->local, node->local.dir)};
            changed.push_back(key);
        }
    }
    return save(changed, store_error_code::mark_local_removed_batch);
}

// The size and times are not known any more, so whatever appears there is a change.
bool sync_state::take_back_removals(std::span<const path_key> keys) {
    std::vector<path_key> changed;
    {
        const auto guard = begin_operation();
        for (const path_key& key : keys) {
            file_node* const node = tree_.find(key);
            if (!node || node->local.state != local_state::removed) continue;
            const local_record removal = std::exchange(node->local, {});
            if (const pending_details& held = *removal.details; !held.old_gcid.empty())
                node->local = {.state = local_state::synced,
                               .dir = held.dir,
                               .url_index = removal.url_index,
                               .gcid = held.old_gcid};
            changed.push_back(key);
        }
    }
    return save(changed, store_error_code::put_local_entries);
}

bool sync_state::store_hash_results(std::span<const hash_entry> entries) {
    std::vector<path_key> changed;
    {
        const auto guard = begin_operation();
        for (const hash_entry& entry : entries) {
            file_node* const node = tree_.lookup(entry.key);
            if (!node || !node->local.is_pending() || node->local.action_id != entry.action_id) continue;
            debug_assert(entry.gcid.size() == no_content_id.size());
            node->local.gcid = entry.gcid;
            node->local.block_list = entry.block_list;
            node->local.was_open = entry.is_open;
            settle_doubt(node->local);
            changed.push_back(entry.key);
        }
    }
    return save(changed, store_error_code::set_local_hashes);
}

bool sync_state::store_local_actions(std::span<const accepted_change> changes,
                                     std::optional<std::int32_t> root_version) {
    std::vector<path_key> changed;
    {
        const auto guard = begin_operation();
        for (const accepted_change& change : changes) {
            file_node* const node = tree_.lookup(change.key);
            if (!node || !node->local.is_waiting()) continue;
            local_record& local = node->local;
            if (local.action_id != change.action_id) {
                local.details = change.held;
            } else if (local.state == local_state::removed) {
                local = {};
            } else {
                set_synced(local);
            }
            changed.push_back(change.key);
        }
    }
    return save(changed, store_error_code::clear_pending_batch, root_version);
}

bool sync_state::store_server_changes(std::span<const server_entry> entries, std::int32_t root_version) {
    std::vector<path_key> changed;
    {
        const auto guard = begin_operation();
        for (const server_entry& entry : entries) {
            debug_assert(entry.path != u"/");
            file_node& node = tree_.find_or_create(entry.path);
            node.server = {.state = entry.is_removed ? server_state::removed : server_state::changed,
                           .dir = entry.dir,
                           .url_index = entry.url_index,
                           .size = entry.size,
                           .gcid = entry.gcid,
                           .block_list = {}};
            changed.push_back(node.key);
        }
    }
    return save(changed, store_error_code::put_server_entries, root_version);
}

bool sync_state::store_downloaded_entries(std::span<const installed_entry> entries) {
    std::vector<path_key> changed;
    {
        const auto guard = begin_operation();
        for (const installed_entry& entry : entries) {
            file_node* const node = tree_.lookup(entry.key);
            if (!node || node->server.state != server_state::changed) continue;
            server_record& server = node->server;
            node->local = {.state = local_state::synced,
                           .dir = server.dir,
                           .url_index = server.url_index,
                           .size = server.size,
                           .mtime = entry.mtime,
                           .ctime = entry.ctime,
                           .gcid = std::move(server.gcid)};
            server = {};
            changed.push_back(entry.key);
        }
    }
    return save(changed, store_error_code::set_local_hash);
}

bool sync_state::store_server_removals(std::span<const path_key> keys) {
    std::vector<path_key> changed;
    {
        const auto guard = begin_operation();
        for (const path_key& key : keys) {
            file_node* const node = tree_.lookup(key);
            if (!node) continue;
            node->local = {};
            node->server = {};
            changed.push_back(key);
        }
    }
    return save(changed, store_error_code::delete_entries);
}

file_tree::guard sync_state::begin_operation() {
    vorhelm_assert(plugin_support::in_frame_thread());
    file_tree::guard guard = tree_.lock();
    has_operated_ = true;
    return guard;
}

// Writes the rows, passes on the icons and drops the nodes that are empty now.
bool sync_state::save(std::span<const path_key> changed, store_error_code operation,
                      std::optional<std::int32_t> root_version) {
    debug_assert(!root_version || *root_version >= known_version());
    std::vector<icon_listener::path_state> states;
    std::vector<std::u16string> removed;
    for (const path_key& key : changed) {
        const file_node& node = *tree().find(key);
        check_record(node.local);
        if (node.is_empty())
            removed.push_back(node.path);
        else
            states.push_back(icon_of(node));
    }
    const bool stored = write_owed_rows() && write_rows(changed, operation, root_version);
    if (!stored) owed_.insert(changed.begin(), changed.end());
    {
        const auto guard = begin_operation();
        for (const path_key& key : changed) tree_.prune(key);
    }
    if (!states.empty()) icons_.set_states(std::move(states));
    if (!removed.empty()) icons_.remove_states(std::move(removed));
    return stored;
}

bool sync_state::write_owed_rows() {
    vorhelm_assert(plugin_support::in_frame_thread());
    while (!owed_.empty()) {
        const auto end = std::next(owed_.begin(), std::min(owed_.size(), owed_rows_at_once));
        if (!write_rows(std::vector(owed_.begin(), end), store_error_code::put_local_entries)) return false;
        owed_.erase(owed_.begin(), end);
    }
    return true;
}

// A path without a node has no row either.
bool sync_state::write_rows(std::span<const path_key> keys, store_error_code operation,
                            std::optional<std::int32_t> root_version) {
    std::vector<const file_node*> nodes;
    std::deque<file_node> gone;
    for (const path_key& key : keys) {
        const file_node* const node = tree().find(key);
        nodes.push_back(node ? node : &gone.emplace_back(file_node{.key = key}));
    }
    return database_.write_nodes(nodes, operation, root_version);
}

void sync_state::set_under_way(const path_key& key, bool is_under_way) {
    const auto guard = begin_operation();
    if (file_node* const node = tree_.find(key))
        node->local.under_way_since = is_under_way ? platform::tick() : 0;
}

void sync_state::set_removal_refused(const path_key& key) {
    const auto guard = begin_operation();
    file_node* const node = tree_.find(key);
    if (node && node->server.state == server_state::removed) node->server.is_refused = true;
}

bool sync_state::mark_node_error(const path_key& key, std::string_view action_id) {
    const file_node* const node = tree().lookup(key);
    if (!node || !node->local.is_pending() || node->local.action_id != action_id) return false;
    set_pending_state(*node, local_state::failed);
    return true;
}

void sync_state::clear_node_error(const path_key& key) {
    const file_node* const node = tree().find(key);
    if (node && node->local.state == local_state::failed) set_pending_state(*node, local_state::pending);
}

// The journal does not tell the two pending states apart.
void sync_state::set_pending_state(const file_node& node, local_state state) {
    if (node.local.state == state) return;
    {
        const auto guard = begin_operation();
        tree_.find(node.key)->local.state = state;
    }
    icons_.set_states({icon_of(node)});
}

} // namespace halvesta

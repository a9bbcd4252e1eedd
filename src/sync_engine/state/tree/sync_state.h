#pragma once

#include "sync_engine/base/time_value.h"
#include "sync_engine/state/stores/sync_database.h"
#include "sync_engine/state/tree/file_tree.h"

#include <span>
#include <unordered_set>
#include <utility>

namespace halvesta {

// Receives what the file manager is to show on the icons of paths, which are as the service names them.
class icon_listener {
public:
    using path_state = std::pair<std::u16string, file_state>;

    virtual void set_states(std::vector<path_state> states) = 0;
    virtual void remove_states(std::vector<std::u16string> paths) = 0;

protected:
    ~icon_listener() = default;
};

// A file or folder that was found on the disk.
struct local_entry {
    std::u16string path; // as the service names it
    dir_flag dir = dir_flag::file;
    std::int64_t size = 0; // 0 for a folder
    time_value mtime = 0;
    time_value ctime = 0; // of its creation
};

struct hash_entry {
    path_key key;
    std::string action_id; // of the change that was hashed
    std::string gcid;
    std::vector<block_base> block_list;
    bool is_open = false; // for writing, while it was hashed
};

// A change that the service has carried out.
struct accepted_change {
    path_key key;
    std::string action_id;
    pending_details held; // what the service holds since
};

// A file or folder that another client has changed or removed.
struct server_entry {
    std::u16string path; // as the service names it
    bool is_removed = false;
    dir_flag dir = dir_flag::file;
    std::int64_t size = 0;
    std::string gcid;
    std::int32_t url_index = 0;
};

// A path that now is what the service has, with the times that the disk shows.
struct installed_entry {
    path_key key;
    time_value mtime = 0;
    time_value ctime = 0;
};

// The state of every path, in memory and in the journal. Each operation changes the nodes, writes their rows
// in one transaction and passes on their icons. It returns false if the journal could not be written, which
// the store has logged. The nodes have changed all the same, and their rows are written before the next ones:
// a root version is only stored once the journal has all that led to it.
//
// The operations belong to the frame thread.
class sync_state {
public:
    sync_state(SyncDatabase& database, icon_listener& icons) : database_(database), icons_(icons) {}
    sync_state(const sync_state&) = delete;
    sync_state& operator=(const sync_state&) = delete;
    ~sync_state() { write_owed_rows(); }

    const file_tree& tree() const { return tree_; }
    std::int32_t root_version() const { return database_.get_root_version(); }
    std::int32_t known_version() const { return database_.get_known_version(); }
    sent_changes get_sent_changes() const { return database_.get_sent_changes(); }
    bool set_sent_changes(const sent_changes& changes) { return database_.set_sent_changes(changes); }

    // Adds nodes from the journal. Any thread may call it, until the first operation. Returns the keys of
    // those whose local change still waits.
    std::vector<path_key> load(std::vector<file_node> nodes);
    // Forgets all nodes, but not their rows.
    void clear();
    // Writes the rows that an operation could not write. Returns false as long as any is missing: nothing may
    // be committed then, or a later start would not know of it.
    bool write_owed_rows();
    bool owes_rows() const { return !owed_.empty(); }

    // Sets the URL of the file server, which new local entries are stored with.
    void set_url_index(std::int32_t index) { url_index_ = std::max(index, 0); }
    std::int32_t url_index() const { return url_index_; }

    // Each makes a new local change of the paths, with a new action id. Paths without anything to remove are
    // skipped. A folder is removed after all that was in it. An empty file that was empty is synced.
    bool store_local_changes(std::span<const local_entry> entries);
    bool store_local_removals(std::span<const path_key> keys);
    // Takes back removals that nobody has been told of. What the service has there is synced again.
    bool take_back_removals(std::span<const path_key> keys);

    // Stores the content of the changes that are still pending, and skips the others. A file that still has
    // the content that was synced is synced again.
    bool store_hash_results(std::span<const hash_entry> entries);

    // Records the changes as synced, unless a path has changed again, and the service's new root version with
    // them. If that cannot be stored, the old version stays.
    bool store_local_actions(std::span<const accepted_change> changes,
                             std::optional<std::int32_t> root_version = std::nullopt);

    // Records what the service has changed, and its root version with that. If this fails, the changes must
    // be asked for again.
    bool store_server_changes(std::span<const server_entry> entries, std::int32_t root_version);
    // Records paths as synced with the service's version. A local change that waited is obsolete.
    bool store_downloaded_entries(std::span<const installed_entry> entries);
    // Forgets both sides of paths that the service has removed. What still stands there is new to it.
    bool store_server_removals(std::span<const path_key> keys);

    // Notes whether a pending change is on its way to the service.
    void set_under_way(const path_key& key, bool is_under_way);
    // Notes that the service's removal of a path was refused here. It is tried again, but may take long.
    void set_removal_refused(const path_key& key);

    // Marks a change as failed if it is still pending. Returns false if it is not.
    bool mark_node_error(const path_key& key, std::string_view action_id);
    void clear_node_error(const path_key& key); // makes it pending again

private:
    bool save(std::span<const path_key> changed, store_error_code operation,
              std::optional<std::int32_t> root_version = std::nullopt);
    bool write_rows(std::span<const path_key> keys, store_error_code operation,
                    std::optional<std::int32_t> root_version = std::nullopt);
    void set_pending_state(const file_node& node, local_state state);
    // Locks the tree for an operation.
    file_tree::guard begin_operation();

    SyncDatabase& database_;
    icon_listener& icons_;
    file_tree tree_;
    std::unordered_set<path_key, path_key::hash> owed_; // paths whose rows could not be written
    std::int32_t url_index_ = 0;
    bool has_operated_ = false; // under the tree's lock
};

} // namespace halvesta

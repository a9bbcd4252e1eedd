#pragma once

#include "plugin_support/framework_client/frame_mailbox.h"
#include "plugin_support/framework_client/timeout_handler.h"
#include "sync_engine/session/texts/problem_notices.h"
#include "sync_engine/state/changes/change_classifier.h"
#include "sync_engine/state/changes/directory_watcher.h"
#include "sync_engine/state/changes/dirtraverse.h"
#include "sync_engine/state/changes/sync_root.h"
#include "sync_engine/state/changes/vanishing_folders.h"

#include <unordered_set>

namespace halvesta {

// Called on the frame thread, but never from within the transaction's constructor.
class change_listener {
public:
    // These nodes have a local change that waits to be hashed, uploaded or committed. A path may come again.
    // What was below a removed folder comes before it: another client keeps a folder that is not empty yet.
    virtual void submit_changes(std::vector<path_key> keys) = 0;
    // These paths are about to change again, so that their hashing and uploading is in vain.
    virtual void cancel_transfers(const std::vector<path_key>& keys) = 0;
    // The first scan is complete.
    virtual void on_scan_done() = 0;
    // The sync root has gone missing or has come back.
    virtual void on_root_changed() = 0;

protected:
    ~change_listener() = default;
};

// Finds out what the user changes in the sync folder: what has changed since the last run, and then whatever
// changes. It records each change in the state of its path, and hands the paths over: those of a scan at
// once, and others when the folder has been quiet for a while, or at the latest after some batches of
// notices. Folders that somebody is removing wait longer; see vanishing_folders. What a program keeps writing
// may have to wait before it is recorded; see busy_files. Frame thread only.
class file_change_transaction final : private scan_listener, private plugin_support::timeout_handler {
public:
    // Begins to watch the folder and to scan it, as soon as the root is there. Every `scan_period` it scans
    // those folders again of which there are no notices.
    file_change_transaction(const sync_folder& folder, SyncDatabase& database, sync_state& state,
                            problem_notices& notices, change_listener& listener,
                            std::uint32_t scan_period = 180'000);

    // Returns true while the folder at the root's path is the one that the journal describes, and the journal
    // is open. Otherwise nothing may be created, recorded or committed. It looks at the disk each time.
    bool is_root_present() const { return root_state_ == root_state::present && root_.is_known(); }
    // Looks at a path that another part has found changed.
    void look_at(const path_key& key);
    void look_at(const std::u16string& path); // as the service names it; it may be unknown
    // Scans everything again: the account has been opened again, or everything was forgotten.
    void rescan();

    bool is_idle() const { return pending_count() == 0; }
    // Returns the number of paths that are still to be examined or handed over; a scan counts as one.
    std::size_t pending_count() const;

private:
    // How far syncing has started, and what was found at the root's path. Changes are recorded and handed
    // over from the first scan on, while the root is present. Otherwise records are only kept.
    enum class stage {
        unread, // the journal is not in the tree
        loading,
        first_scan, // the changes that the last run has left are handed over at its end
        running,
    };
    enum class root_state {
        unseen,   // nobody has looked yet; the first look may also take a copy of the root
        in_doubt, // it was present; when it is found again, everything is scanned
        missing,  // the listener hears of it
        present,
    };

    void on_records(std::vector<change_record> records) override;
    void on_problem(scan_problem what, const std::u16string& path) override;
    void on_readable(const std::u16string& path) override;
    void on_loaded(std::optional<std::vector<path_key>> waiting) override;
    void on_scan_done() override;
    void on_timeout(std::uint32_t timer_id) override;

    void post_records(std::vector<change_record> records, bool is_noticed);
    void look_at_waiting();
    void look_again();
    bool is_every_change_carried_on() const;
    void update_root();
    void doubt_root();
    bool is_root_unwatched();
    void report_root();
    void report_cache_folder();
    void start_scan();
    bool is_loaded() const { return stage_ >= stage::first_scan; }
    void drop_unstored_nodes();
    void note(const std::vector<path_key>& changed);
    void note_batch();
    void classify_soon();
    void classify();
    void finish_first_scan();
    void hand_over();
    void take_back_removals(const std::vector<path_key>& keys);
    void submit(const std::vector<path_key>& keys);

    const sync_folder& folder_;
    SyncDatabase& database_;
    sync_state& state_;
    change_listener& listener_;
    problem_notices& notices_;
    change_classifier classifier_;
    vanishing_folders vanishing_;

    sync_root root_;
    root_state root_state_ = root_state::unseen;
    stage stage_ = stage::unread;
    std::vector<path_key> loaded_; // changes of the last run that still waited

    std::set<std::u16string> unknown_; // paths to be looked at again
    bool is_classifying_ = false;      // a call of classify() is on its way
    std::vector<path_key> noticed_;    // changes to hand over when it is quiet, each path once
    std::unordered_set<path_key, path_key::hash> noticed_keys_; // the same ones
    std::uint64_t last_batch_ = 0;
    std::uint32_t batches_ = 0;           // since the last time
    std::atomic<std::size_t> posted_ = 0; // records on their way from the threads

    const plugin_support::frame_mailbox mailbox_;
    platform::folder_watch watch_;
    dirtraverse scan_;
    directory_watcher watcher_;
};

} // namespace halvesta

#pragma once

#include "sync_engine/session/commands/change_commands.h"
#include "sync_engine/session/dispatcher/user_notices.h"
#include "sync_engine/session/texts/problem_notices.h"
#include "sync_engine/state/cache/path_clearer.h"
#include "sync_engine/state/tree/sync_state.h"

#include <deque>

namespace halvesta {

// Returns what the service holds at the path since this change of it.
pending_details held_after(const server_change& change);
// Returns what the service held at the path until this removal. Some may not name a file's content.
pending_details held_before(const server_change& removal);

// Takes over what other clients have changed: records each list of changes, and then works through the paths.
// A file or folder that the service has is left to the downloads. One that it has removed makes room here,
// unless it is no longer what the service knew: then it stays, and is new to the service. Frame thread only.
class remote_changes final : private plugin_support::timeout_handler {
public:
    class listener {
    public:
        virtual bool is_root_present() const = 0;
        // The service has these files and folders.
        virtual void download(const std::vector<path_key>& keys) = 0;
        // The service has changed this path again.
        virtual void cancel_download(const path_key& key) = 0;
        // These paths are forgotten. Whatever is still there must be looked at, and work for it is in vain.
        virtual void cancel_transfers(const std::vector<path_key>& keys) = 0;
        virtual void look_again(const std::vector<std::u16string>& paths) = 0;

    protected:
        ~listener() = default;
    };

    remote_changes(SyncDatabase& database, guarded_folder& root, path_clearer& clearer, sync_state& state,
                   icon_listener& icons, user_notices& notices, problem_notices& problems, listener& owner);

    // Begins to work through the paths, or goes on after a pause.
    void start();
    void pause() { kill_timers(); }
    void clear();

    // Records the changes and the new root version. Returns false if that fails: they must be asked for
    // again.
    bool apply(const update_answer& update);
    // Queues paths whose change by the service is recorded, but not carried out yet.
    void add_pending_paths(const std::vector<path_key>& keys);

    std::size_t size() const { return queue_.size() + waiting_.size(); }
    // Returns the number of paths whose change could not be carried out so far. They are tried again.
    std::size_t count_waiting() const { return waiting_.size(); }

private:
    // What one run has done with its paths.
    struct outcome {
        std::vector<path_key> downloads;
        std::vector<path_key> forgotten;
        std::vector<path_key> to_retry;
        std::vector<std::u16string> removed;
    };

    std::vector<server_entry> accept(const update_answer& update);
    bool is_acceptable(const server_change& change) const;
    bool is_done_already(const server_change& change, const file_node& node) const;

    void on_timeout(std::uint32_t timer_id) override;
    void apply_remote_queue();
    void try_again(const std::vector<path_key>& keys);
    void forget(std::vector<path_key> keys);
    void apply_removal(const file_node& node, outcome& all);
    clear_result remove_from_disk(const file_node& node);
    void report_refusal(const file_node& node);
    void report_removals(const std::vector<std::u16string>& paths);

    SyncDatabase& database_;
    guarded_folder& root_;
    path_clearer& clearer_;
    sync_state& state_;
    icon_listener& icons_;
    user_notices& notices_;
    problem_notices& problems_;
    listener& owner_;
    std::deque<path_key> queue_;
    std::deque<path_key> waiting_; // tried before, and now behind the queue
};

} // namespace halvesta

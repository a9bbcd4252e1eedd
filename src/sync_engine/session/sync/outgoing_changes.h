#pragma once

#include "sync_engine/session/sync/commit_cycle.h"
#include "sync_engine/state/hashing/file_hashing_handler.h"

namespace halvesta {

// Takes local changes to their commit: files with content are hashed and uploaded first. A file that cannot
// be read is tried again later. Frame thread only.
class outgoing_changes final : private plugin_support::timeout_handler {
public:
    class listener {
    public:
        // The file is no longer the version that its node describes.
        virtual void on_file_changed(const path_key& key) = 0;
        // The node has its content id now.
        virtual void on_content_known(const path_key& key) = 0;

    protected:
        ~listener() = default;
    };

    outgoing_changes(const sync_folder& folder, sync_state& state, upload_dispatcher& uploads,
                     commit_cycle& commits, problem_notices& problems, listener& owner);

    // Takes on the waiting changes of these paths.
    void submit_changes(const std::vector<path_key>& keys);
    // Stops all work for these paths: their changes are obsolete.
    void cancel_transfers(const std::vector<path_key>& keys);
    void clear();

    std::size_t hashing_count() const { return hashing_.pending_count(); }
    std::size_t retry_count() const { return unreadable_.size(); }

private:
    void on_hash_results(const std::vector<hash_result>& results);
    void on_unreadable(const hash_result& result, const file_node& node);
    void on_timeout(std::uint32_t timer_id) override;

    const sync_folder& folder_;
    sync_state& state_;
    upload_dispatcher& uploads_;
    commit_cycle& commits_;
    problem_notices& problems_;
    listener& owner_;

    std::unordered_map<path_key, hash_request, path_key::hash> unreadable_; // to be hashed again
    FileHashingHandler hashing_;
};

} // namespace halvesta

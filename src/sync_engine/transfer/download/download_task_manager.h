#pragma once

#include "interfaces/sync/transfer_item.h"
#include "sync_engine/base/background_worker.h"
#include "sync_engine/transfer/download/local_contents.h"
#include "sync_engine/transfer/download/path_installer.h"
#include "sync_engine/transfer/download/running_downloads.h"
#include "sync_engine/transfer/download/target_match.h"

namespace halvesta {

// Brings the service's new and changed files and folders into the sync folder, smallest first. Frame thread
// only.
//
// Every content takes the same way: it is copied from a local file that has it, or else downloaded, into a
// spare file in the engine's own folder, verified there, and moved to its path. Where the disk is short of
// room, a kept copy is moved itself. Nothing relies on what was known when a path was added: each step looks
// at its node and at the disk, and waits while the root is missing.
class download_task_manager final : private plugin_support::timeout_handler,
                                    private running_downloads::listener {
public:
    // Its methods may ask the manager for figures, but change nothing in it.
    class listener {
    public:
        // These paths are now the service's version. Hashing and uploading them is in vain.
        virtual void cancel_transfers(const std::vector<path_key>& keys) = 0;
        // Something here is not what its node describes. When its content is known, call on_local_change.
        virtual void look_at(const path_key& key) = 0;
        // All paths are done: `count` of them, since the last time.
        virtual void notify_downloaded(const path_key& last, std::uint64_t count) = 0;
        // The sync folder's disk has no room for some files. The other call follows once none waits for room.
        virtual void notify_disk_full() = 0;
        virtual void notify_disk_has_room() = 0;
        // Something keeps this path, as the service names it, from being installed. It is tried again.
        virtual void notify_problem(const std::u16string& path) = 0;
        // The session's file server cannot be reached.
        virtual void on_file_server_lost() = 0;

    protected:
        ~listener() = default;
    };

    // What the rest of the engine provides.
    struct context {
        const http_context& http;
        SyncDatabase& database;
        sync_state& state;
        guarded_folder& root;
        cache_file_mgr& cache;
        path_clearer& clearer;
        icon_listener& icons;
    };

    download_task_manager(const context& engine, listener& owner);
    ~download_task_manager() override;

    // Sets the session of all later downloads, with its id in raw bytes and the URL of its file server. There
    // are none before.
    void set_session(std::uint64_t user_id, std::string session_id, std::string server_url) {
        downloads_.set_session(user_id, std::move(session_id), std::move(server_url));
    }
    // Begins to work, or goes on after a pause. Add what was left from the last run within a few seconds:
    // unfinished downloads that nobody needs are deleted.
    void start();
    void pause();
    void clear();

    // Adds the service's versions of these paths. One that is here already goes on, unless it is outdated.
    void add_path(const std::vector<path_key>& keys);
    // Adds those that were left from the last run. The service may have moved since.
    void add_left_over(const std::vector<path_key>& keys);
    // The service has changed or removed the path again.
    void cancel_path(const path_key& key);
    // The local file's content is known now, or has changed.
    void on_local_change(const path_key& key);

    std::size_t file_count() const { return items_.size(); }
    // Returns the number of those that cannot be installed now. The user knows of them.
    std::size_t count_held() const;
    bool is_idle() const { return items_.empty(); }
    bool is_blocked() const { return is_disk_full_; }
    std::uint64_t total_speed() const { return downloads_.total_speed(); } // in bytes per second
    // Adds up to `limit` files: those that are being downloaded, then those that are here, then the others.
    void append_transfers(transfer_list& list, std::size_t limit) const;

private:
    void on_timeout(std::uint32_t timer_id) override;

    void examine_items();
    void examine(download_item& item);
    bool leave_path_alone(download_item& item, const file_node& node);
    void fetch(download_item& item, const file_node& node);
    file_path find_source(const download_item& item);
    void copy_or_move(download_item& item, const file_path& source, bool has_failed = false);
    bool is_moving(const path_key& mover, const download_item& item) const;
    bool will_be_kept(const file_path& file) const;

    void on_download_ended(download_item& item, const download_result& result) override;
    void on_download_given_up(download_item& item, const std::string& reason) override {
        fail_download(item, reason);
    }
    void on_download_progress(const download_item& item) override;
    void on_file_server_lost() override { owner_.on_file_server_lost(); }
    void fail_download(download_item& item, const std::string& reason);

    void prepare(download_item& item, spare_file_order order);
    void on_prepared(const path_key& key, const spare_file_order& order, const made_spare_file& made);
    void set_ready(download_item& item, const spare_file& spare);

    void install_ready();
    void install(download_item& item);
    void place(download_item& item, const file_node& node);
    void set_installed(download_item& item, const file_util::file_info& info);
    void record_installed();
    void finish(download_item& item);

    disk_view::sight look(const file_node& node) const;
    void delete_spare(const file_path& file);
    void remove(download_item& item);
    void let_others_fetch(const download_item& item);
    void retry_later(download_item& item);
    void report_problem(download_item& item, const file_node& node, std::uint32_t error = 0);
    void tell_problem(const download_item& item, const file_node& node);
    void note_disk_full(const download_item& item);
    void note_room(const download_item& item);
    void check_room();
    void finish_if_empty();
    void delete_leftovers();

    const context engine_;
    listener& owner_;
    bool is_disk_full_ = false; // at the last attempt, so the next one waits for its timer
    // The paths that did not fit. The user has been told of them while there are any.
    std::unordered_set<path_key, path_key::hash> without_room_;
    // Those whose problem was named to the user.
    std::unordered_set<path_key, path_key::hash> told_;
    bool has_leftovers_ = true; // there may be files in the spare folder that nobody needs

    std::uint64_t done_count_ = 0; // since the manager was empty
    path_key last_done_;

    download_reports reports_;
    spare_folder spares_;
    local_contents contents_;
    path_installer installer_;
    background_worker worker_;
    download_queue queue_; // destroyed before the worker, which then has nothing left to do
    const upload_table<download_item>& items_ = queue_.items();
    running_downloads downloads_;
};

} // namespace halvesta

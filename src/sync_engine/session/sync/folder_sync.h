#pragma once

#include "sync_engine/session/dispatcher/engine_stores.h"
#include "sync_engine/session/sync/outgoing_changes.h"
#include "sync_engine/session/sync/remote_changes.h"
#include "sync_engine/state/changes/file_change_transaction.h"
#include "sync_engine/transfer/download/download_task_manager.h"

namespace halvesta {

// Keeps the sync folder in step with the account, from the start of syncing to the engine's end. Its parts
// find the user's changes, upload them and commit them, and carry out what other clients have changed. Frame
// thread only.
class folder_sync final : private change_listener,
                          private upload_listener,
                          private outgoing_changes::listener,
                          private commit_cycle::listener,
                          private remote_changes::listener,
                          private download_task_manager::listener {
public:
    class listener {
    public:
        // Returns false while a command is under way that must end before a commit begins.
        virtual bool is_between_commands() const = 0;
        virtual void on_commit_ended(bool wants_ping) = 0;
        // The service may no longer accept the session.
        virtual void on_session_in_doubt() = 0;
        // Transfers cannot reach the session's file server.
        virtual void on_file_server_lost() = 0;
        virtual void on_scan_done() = 0;
        virtual void set_space(std::uint64_t total, std::uint64_t used) = 0;
        virtual void update_status() = 0;

    protected:
        ~listener() = default;
    };

    // What the rest of the engine provides.
    struct context {
        engine_stores& stores;
        const http_context& http;
        account_session& session;
        user_notices& notices;
        icon_listener& icons;
        const locale_module& locale;
        std::uint32_t ping_period; // in milliseconds
    };

    folder_sync(const file_path& root, const context& engine, listener& owner);
    ~folder_sync();

    // Goes on in the name of the account's new session.
    void set_session();
    void set_free_space(std::uint64_t bytes) { uploads_.set_free_space(bytes); }
    // Records what other clients have changed. Returns false if that fails: it must be asked for again.
    bool apply_update(const update_answer& update);

    // A pause holds back transfers, commits and the service's changes. Local changes are still found and
    // hashed.
    void pause();
    void resume();
    // Begins all transfers and the commit under way anew, because their connections are most likely dead.
    void reconnect();

    // The account's stores have been opened again.
    void on_account_opened() { changes_.rescan(); }
    // The journal was cleared: whatever is in the folder is new.
    void start_over();

    bool is_root_present() const override { return changes_.is_root_present(); }
    bool is_committing() const { return commits_.is_committing(); }
    bool is_idle() const;
    // Adds to what the status shows: the work that is going on, and whether something blocks it.
    void describe(sync_progress& progress) const;
    transfer_list transfers() const;

private:
    void start_parts();

    void submit_changes(std::vector<path_key> keys) override;
    void cancel_transfers(const std::vector<path_key>& keys) override;
    void on_scan_done() override;
    void on_root_changed() override { owner_.update_status(); }

    void add_uploaded(std::vector<uploaded_file> files) override;
    void on_space_short(const uploaded_file& file) override;
    void notify_quota_cleared() override { engine_.notices.notify_quota_cleared(); }
    void on_file_changed(const path_key& key) override { changes_.look_at(key); }
    void on_session_in_doubt() override { owner_.on_session_in_doubt(); }
    void on_file_server_lost() override { owner_.on_file_server_lost(); }
    void on_content_known(const path_key& key) override { downloads_.on_local_change(key); }

    bool can_commit() const override;
    void set_space(std::uint64_t total, std::uint64_t used) override { owner_.set_space(total, used); }
    void on_commit_ended(bool wants_ping) override { owner_.on_commit_ended(wants_ping); }

    void download(const std::vector<path_key>& keys) override { downloads_.add_path(keys); }
    void cancel_download(const path_key& key) override { downloads_.cancel_path(key); }
    void look_again(const std::vector<std::u16string>& paths) override;

    void look_at(const path_key& key) override { changes_.look_at(key); }
    void notify_downloaded(const path_key& last, std::uint64_t count) override;
    void notify_disk_full() override { engine_.notices.notify_disk_full(folder_.root()); }
    void notify_disk_has_room() override { engine_.notices.notify_disk_has_room(folder_.root()); }
    void notify_problem(const std::u16string& path) override {
        problems_.notify(text_id::not_installed, path);
    }
    std::u16string local_path_of(const path_key& key) const;
    bool carries_on_all_changes() const;

    const context engine_;
    listener& owner_;
    const sync_folder folder_;
    bool scan_done_ = false;
    bool paused_ = false;
    bool lacks_update_ = false; // one could not be recorded, and the next may leave out some of its paths

    problem_notices problems_;
    sync_state state_;
    upload_dispatcher uploads_;
    commit_cycle commits_;
    outgoing_changes outgoing_;
    guarded_folder root_;
    cache_file_mgr cache_;
    path_clearer clearer_;
    remote_changes remote_;
    download_task_manager downloads_;
    file_change_transaction changes_;
};

} // namespace halvesta

#pragma once

#include "sync_engine/session/dispatcher/account_registration.h"
#include "sync_engine/session/dispatcher/database_disk.h"
#include "sync_engine/session/dispatcher/engine_stores.h"
#include "sync_engine/session/dispatcher/network_watch.h"
#include "sync_engine/session/dispatcher/session_statistics.h"
#include "sync_engine/session/dispatcher/speed_limits.h"
#include "sync_engine/session/dispatcher/update_cycle.h"
#include "sync_engine/session/dispatcher/user_notices.h"
#include "sync_engine/session/sync/folder_sync.h"
#include "sync_engine/state/icons/file_icon.h"

namespace halvesta {

// The engine's state machine. It owns the parts of the engine, each of which keeps its own data, and itself
// holds only what concerns several of them: the phase (started, scanned, paused), the periodic timers, and
// what follows a log-in. A part refers only to those declared before it, and calls back through a listener.
// Destroying it logs out of the keep-alive link and drops every request. Frame thread only.
class sync_dispatcher final : private account_session::listener,
                              private update_cycle::listener,
                              private folder_sync::listener,
                              private database_listener,
                              private plugin_support::timeout_handler {
public:
    sync_dispatcher(engine_stores& stores, engine_events& events, const locale_module& locale);
    ~sync_dispatcher() override;

    // Opens the account in this folder and applies its settings. Another account's session ends with that.
    // Returns false if its stores do not open, and for another account once syncing has started.
    bool open_account_data(const file_path& folder);
    // Forgets what has been synced, and applies the account's settings anew. Returns false if the first
    // fails.
    bool reset_sync_data();

    // Starts a log-in. One for another account than the open one is refused at once.
    void login(login_request request);

    // Starts syncing, unless it has started or there is no sync root.
    void start();
    // A pause holds back transfers, commits and the service's changes; pings and updates go on.
    void pause();
    void resume();

    // Tells the program how the engine stands.
    void update_status() override;

    status_reporter& status() { return status_; }
    user_notices& notices() { return notices_; }
    speed_limits& limits() { return limits_; }
    account_data& account() { return account_; }
    account_session& session() { return session_; }
    account_registration& registration() { return registration_; }
    session_statistics& statistics() { return statistics_; }

private:
    void end_session();
    bool claim_journal();
    void start_over();
    void check_network();
    void refresh_transfer_list();
    void notify_paths_changed(const std::vector<std::u16string>& paths);

    void on_login_sent() override { update_status(); }
    void on_logged_in(const login_answer& answer, login_round round) override;
    void on_session_in_doubt() override { updates_.send_ping(); }
    void on_file_server_lost() override { updates_.on_file_server_lost(); }
    void on_request_sent() override { update_status(); }
    bool is_committing() const override { return sync_ && sync_->is_committing(); }
    bool apply_update(const update_answer& update) override { return sync_ && sync_->apply_update(update); }
    bool on_service_went_back() override;
    bool is_between_commands() const override { return !updates_.is_busy(); }
    void on_commit_ended(bool wants_ping) override;
    void on_scan_done() override;
    void set_space(std::uint64_t total, std::uint64_t used) override;
    void on_database_error() override { events_.FireDatabaseError(); }
    void on_disk_full() override;
    void check_database_disk();
    void count_stat_code(std::int32_t code) override { halvesta::count_stat_code(code); }
    void on_timeout(std::uint32_t timer_id) override;

    engine_stores& stores_;
    engine_events& events_;

    bool online_ = true;
    network_watch network_;
    bool paused_ = false;
    database_disk database_disk_;

    status_reporter status_;
    user_notices notices_;
    speed_limits limits_;
    const http_context http_;
    account_data account_;
    account_session session_;
    account_registration registration_;
    update_cycle updates_;
    persist_pipe link_;
    session_statistics statistics_;
    FileIcon icons_;
    const locale_module& locale_;
    std::optional<folder_sync> sync_; // exists once syncing has started
};

} // namespace halvesta

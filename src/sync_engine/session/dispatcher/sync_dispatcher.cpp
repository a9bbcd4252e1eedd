#include "sync_engine/session/dispatcher/sync_dispatcher.h"

#include "platform/debug_text.h"
#include "plugin_support/host_access/setting.h"
#include "sync_engine/base/system_probes.h"

namespace halvesta {
namespace {

enum timer : std::uint32_t {
    timer_ping = 401,
    timer_status = 403,
    timer_transfers = 406,
    timer_statistics = 408,
    timer_network = 410,
};

// In milliseconds.
constexpr std::uint32_t default_ping_period = 180'000;
constexpr std::uint32_t status_period = 3000;
constexpr std::uint32_t transfers_period = 1000;
constexpr std::uint32_t default_statistics_period = 900'000;
constexpr std::uint32_t network_period = 3000;

// Returns the fallback also for a period that no timer can have.
std::uint32_t period_setting(const char* key, std::uint32_t fallback) {
    const std::int64_t period = plugin_support::module_setting.get_int64("halvesta", key, fallback);
    return 0 < period && period <= plugin_support::MAX_TIMER_MILLISECOND ? static_cast<std::uint32_t>(period)
                                                                         : fallback;
}

} // namespace

sync_dispatcher::sync_dispatcher(engine_stores& stores, engine_events& events, const locale_module& locale)
    : stores_(stores), events_(events), status_(events, locale), notices_(events, locale),
      limits_(stores.preferences, stores.account_settings), http_{stores.proxy, limits_.upload_limiter()},
      account_(stores.database, stores.account_settings), session_(stores.proxy, events, status_, *this),
      registration_(http_, events), updates_(stores.proxy, account_, session_, status_, *this),
      link_([this] { updates_.send_ping(); }), statistics_(session_, link_),
      icons_(stores.database,
             [this](const std::vector<std::u16string>& paths) { notify_paths_changed(paths); }),
      locale_(locale) {
    stores_.proxy.load_saved();
    restart_timer(timer_network, network_period, true);
    stores_.database.set_listener(this);
}

sync_dispatcher::~sync_dispatcher() {
    stores_.database.set_listener(nullptr);
    link_.on_shutdown();
}

bool sync_dispatcher::open_account_data(const file_path& folder) {
    if (account_.is_other_account(folder)) {
        if (account_.started()) return false;
        end_session();
    }
    const bool missed_news = account_.started() && !account_.is_open();
    const bool opened = account_.open(folder);
    if (session_.credentials() && !account_.admits(session_.credentials()->user_name)) end_session();
    if (!opened) return false;
    if (session_.logged_in() && !claim_journal()) end_session();
    limits_.on_account_opened();
    stores_.proxy.on_account_opened();
    if (missed_news) {
        sync_->on_account_opened();
        updates_.send_ping();
    }
    return true;
}

bool sync_dispatcher::reset_sync_data() {
    const bool forgotten = account_.reset();
    if (forgotten) start_over();
    limits_.restore_from_account();
    stores_.proxy.restore_from_account();
    if (forgotten && sync_) updates_.send_ping();
    return forgotten;
}

// Ties the journal to the account that the session belongs to. The one of this name on another service knows
// nothing of what the journal calls synced, so that is forgotten first. Returns false if it cannot be.
bool sync_dispatcher::claim_journal() {
    const std::uint64_t owner = stores_.database.get_user_id();
    if (owner == session_.user_id()) return true;
    if (owner != 0) {
        platform::write_debug_text(
            "the service has another account of this name: the folder is merged with it");
        if (!account_.forget_journal()) return false;
        start_over();
    }
    stores_.database.set_user_id(session_.user_id());
    return true;
}

bool sync_dispatcher::on_service_went_back() {
    platform::write_debug_text("the service has an older state of the account: the folder is merged with it");
    if (!account_.forget_journal()) return false;
    start_over();
    return true;
}

// Has the folder merged with the account, now that the journal is empty. The commands under way belong to
// what it has said: a late update would bring the old version back, and hide what other clients have changed.
void sync_dispatcher::start_over() {
    updates_.reset();
    if (sync_) sync_->start_over();
}

void sync_dispatcher::login(login_request request) {
    if (account_.admits(request.user_name)) return session_.login(std::move(request));
    platform::write_debug_text("a log-in is refused: another account's data is open");
    status_.notify_sync_result(sync_result::refused);
}

void sync_dispatcher::end_session() {
    link_.on_shutdown();
    updates_.reset();
    session_.forget();
}

void sync_dispatcher::start() {
    if (account_.started() || !account_.start()) return;
    const std::uint32_t ping_period = period_setting("ping_timer_setting_timeout", default_ping_period);
    restart_timer(timer_ping, ping_period, true);
    restart_timer(timer_statistics, period_setting("stat_timer_setting_timeout", default_statistics_period),
                  true);
    restart_timer(timer_transfers, transfers_period, true);
    const folder_sync::context context{stores_, http_, session_, notices_, icons_, locale_, ping_period};
    folder_sync::listener& owner = *this;
    sync_.emplace(account_.sync_root(), context, owner);
    if (session_.logged_in()) sync_->set_session();
    if (paused_) sync_->pause();
    updates_.send_ping();
    update_status();
}

void sync_dispatcher::on_scan_done() {
    restart_timer(timer_status, status_period, true);
    updates_.allow_updates();
    updates_.send_ping();
    update_status();
}

void sync_dispatcher::pause() {
    paused_ = true;
    if (sync_) sync_->pause();
}

void sync_dispatcher::resume() {
    paused_ = false;
    if (sync_) sync_->resume();
}

void sync_dispatcher::on_commit_ended(bool wants_ping) {
    updates_.on_commit_ended();
    if (wants_ping) updates_.send_ping();
}

void sync_dispatcher::on_disk_full() {
    database_disk_.note_full(account_.folder());
    notices_.notify_disk_full(database_disk_.folder());
}

void sync_dispatcher::check_database_disk() {
    if (!database_disk_.has_room_again()) return;
    notices_.notify_disk_has_room(database_disk_.folder());
    updates_.send_ping(); // its answer may be one that could not be carried out
}

void sync_dispatcher::check_network() {
    online_ = !no_network_listed();
    const network_change change = network_.look(link_.server_address());
    if (change == network_change::none) return;
    link_.send_keep_alive(); // before the ping, so that no news is missed between them
    if (sync_ && change == network_change::lost) sync_->reconnect();
    updates_.reconnect();
}

void sync_dispatcher::on_timeout(std::uint32_t timer_id) {
    switch (timer_id) {
    case timer_ping: return updates_.send_ping();
    case timer_status: check_database_disk(); return update_status();
    case timer_statistics: return statistics_.report_periodically();
    case timer_network: notices_.show_gathered(); return check_network();
    case timer_transfers: return refresh_transfer_list();
    }
}

void sync_dispatcher::refresh_transfer_list() {
    stores_.preferences.set_transfer_list(online_ && !paused_ ? sync_->transfers() : transfer_list());
}

void sync_dispatcher::notify_paths_changed(const std::vector<std::u16string>& paths) {
    const sync_folder folder(account_.sync_root());
    for (const std::u16string& path : paths) events_.FirePathChanged(folder.make_local_path(path).text());
}

void sync_dispatcher::update_status() {
    sync_progress progress{.online = online_,
                           .logged_in = session_.logged_in(),
                           .started = account_.started() && account_.is_open(),
                           .paused = paused_,
                           .updating = updates_.has_news()};
    if (sync_) sync_->describe(progress);
    progress.blocked |= database_disk_.is_full();
    progress.idle = progress.idle && !progress.updating;
    // Pings are also late on a slow line that is full of files.
    const bool are_files_moving = progress.downloads.speed + progress.uploads.speed > 0;
    progress.service_away = updates_.is_service_away() && !are_files_moving;
    status_.update_status(progress);
}

// The session is whole before the first event, in which a sink may call the engine. The stores log their own
// failures, and none of these values is needed to go on.
void sync_dispatcher::on_logged_in(const login_answer& answer, login_round round) {
    const bool ping = round.wants_ping && account_.started();
    if (!claim_journal()) {
        end_session();
        return status_.notify_sync_result(sync_result::server_error);
    }
    stores_.database.set_ua(session_.credentials()->user_name);
    stores_.database.set_upsec(session_.credentials()->digest);
    if (sync_) sync_->set_session();
    statistics_.report_login(round);
    link_.on_login(session_.session_id(), session_.user_id());

    set_space(answer.total_space, answer.used_space);
    update_status();
    if (!session_.logged_in()) return; // a sink has opened another account
    status_.notify_sync_result(sync_result::logged_in);
    if (ping) updates_.send_ping_after_login();
}

void sync_dispatcher::set_space(std::uint64_t total, std::uint64_t used) {
    stores_.database.set_space(static_cast<std::int64_t>(used), static_cast<std::int64_t>(total));
    if (sync_) sync_->set_free_space(total > used ? total - used : 0);
    notices_.set_quota(total);
    events_.FireSpaceInfo(used, total);
}

} // namespace halvesta

#include "sync_engine/session/dispatcher/sync_dispatcher.h"

#include "platform/debug_text.h"
#include "plugin_support/host_access/setting.h"
#include "sync_engine/base/system_probes.h"

namespace halvesta {
namespace {

enum timer : std::uint32_t {
    timer_ping = 401,
    timer_commit = 402,
    timer_status = 403,
    timer_remote_queue = 407,
    timer_statistics = 408,
    timer_network = 410,
};

// In milliseconds.
constexpr std::uint32_t default_ping_period = 180'000;
constexpr std::uint32_t commit_period = 2000;
constexpr std::uint32_t status_period = 3000;
constexpr std::uint32_t remote_queue_period = 1000;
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
      limits_(stores.preferences, stores.account_settings),
      account_(stores.database, stores.account_settings), session_(stores.proxy, events, status_, *this),
      registration_({stores.proxy, limits_.upload_limiter()}, events),
      updates_(stores.proxy, account_, session_, status_, *this), link_([this] { updates_.send_ping(); }),
      statistics_(session_, link_) {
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
    limits_.restore();
    stores_.proxy.on_account_opened();
    if (missed_news) updates_.send_ping();
    return true;
}

bool sync_dispatcher::reset_sync_data() {
    const bool forgotten = account_.reset();
    limits_.restore();
    stores_.proxy.restore_from_account();
    return forgotten;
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
    restart_timer(timer_ping, period_setting("ping_timer_setting_timeout", default_ping_period), true);
    restart_timer(timer_statistics, period_setting("stat_timer_setting_timeout", default_statistics_period),
                  true);
    updates_.send_ping();
    update_status();
    start_timers(); // there is no scan to wait for
}

// Begins the work that needs the first scan of the sync root.
void sync_dispatcher::start_timers() {
    scan_done_ = true;
    restart_timer(timer_status, status_period, true);
    update_work_timers();
    updates_.allow_updates();
    updates_.send_ping();
    update_status();
}

void sync_dispatcher::pause() {
    paused_ = true;
    update_work_timers();
}

void sync_dispatcher::resume() {
    paused_ = false;
    update_work_timers();
}

void sync_dispatcher::update_work_timers() {
    if (scan_done_ && !paused_) {
        restart_timer(timer_commit, commit_period, true);
        restart_timer(timer_remote_queue, remote_queue_period, true);
    } else {
        kill_timer(timer_commit);
        kill_timer(timer_remote_queue);
    }
}

void sync_dispatcher::on_timeout(std::uint32_t timer_id) {
    switch (timer_id) {
    case timer_ping: return updates_.send_ping();
    case timer_status: return update_status();
    case timer_statistics: return statistics_.report_periodically();
    case timer_network: online_ = !no_network_listed(); return;
    case timer_commit:
    case timer_remote_queue: return; // no changes are queued on either side
    }
}

bool sync_dispatcher::is_idle() const {
    return scan_done_ && !updates_.update_in_flight();
}

void sync_dispatcher::update_status() {
    status_.update_status({.online = online_,
                           .logged_in = session_.logged_in(),
                           .started = account_.started() && account_.is_open(),
                           .paused = paused_,
                           .scan_done = scan_done_,
                           .idle = is_idle(),
                           .updating = updates_.update_in_flight()});
}

// The session is whole before the first event, in which a sink may call the engine. The stores log their own
// failures, and none of these values is needed to go on.
void sync_dispatcher::on_logged_in(const login_answer& answer, login_round round) {
    const bool ping = round.wants_ping && account_.started();
    stores_.database.set_ua(session_.credentials()->user_name);
    stores_.database.set_upsec(session_.credentials()->digest);
    stores_.database.index_of_url(answer.download_url);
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
    events_.FireSpaceInfo(used, total);
}

} // namespace halvesta

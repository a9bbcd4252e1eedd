/*
 * Runs the program from behind the tray icon: a message window receives what the engine's events,
 * other programs and notices report, and on_message() hands each message to its handler. Results
 * of a log-in go through OnSyncResult(), which starts syncing, arranges another try, asks the user
 * or restarts. Commands from the menu arrive in on_command(), and the menu in turn draws its state
 * from describe_menu(). The ways out meet in ExitProgram(), which ends the event loops only once.
 */
#include "client/window/main_window.h"

#include "client/account/data_files.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/messages.h"
#include "client/shell/activation.h"
#include "client/shell/shell_integration.h"
#include "client/start/start_failure.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "client/window/web_pages.h"
#include "interfaces/desktop/main_window.h"
#include "platform/text/text.h"
#include "platform/threads/clock.h"
#include "plugin_support/machine/product_key.h"

#include <QCoreApplication>
#include <cstring>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t { exit_question = 216, connecting = 273 };
} // namespace text_id

constexpr std::uint32_t guide_delay = 5000;

// Returns the UTF-16 text that another program has sent: at most 64 KiB, up to a zero.
QString copied_text(std::string_view bytes) {
    constexpr std::size_t max_size = 64 * 1024;
    // An odd last byte is dropped: 5 bytes give 2 characters. The bytes are copied because they
    // need not be aligned for char16_t.
    std::u16string text(std::min(bytes.size(), max_size) / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    return QString::fromStdU16String(text.substr(0, text.find(u'\0')));
}

// Returns no value for a status that has no picture of its own, and OnStatus() then leaves the
// icon and its tip as they are.
std::optional<tray_picture> picture_of(const StatusRecord& status) {
    if (status.kind == status_kind::logged_out || status.kind == status_kind::service_away)
        return tray_picture::offline;
    if (status.kind != status_kind::logged_in) return std::nullopt;
    switch (status.icon) {
    case status_icon::synced: return tray_picture::synced;
    case status_icon::working: return tray_picture::working;
    case status_icon::warning: return tray_picture::blocked;
    case status_icon::paused: return tray_picture::paused;
    }
    return std::nullopt;
}

QString first_tip() {
    return LoadLocaleString(shared_text::product_name) + "  " +
           to_qstring(plugin_support::product_version()) + '\n' + LoadLocaleString(text_id::connecting);
}

} // namespace

CQuickmereDlg::CQuickmereDlg(program& owner)
    : program_(owner), notices_(owner), login_(owner), menu_([this] { return describe_menu(); }),
      icon_(menu_), window_(platform::create_window(
                        main_window_name, main_window_name,
                        [this](const platform::window_message& message) { on_message(message); })) {
    if (!window_) throw start_failure("its folder for data cannot be written");
    // Automatic log-in posts its results to this handle, so it has to be set before the first try.
    program_.observer->MainWindowHandle = window_.get();
    // With a single thread the writes of OnSpaceInfo() run one after another, so an older one
    // cannot finish last and overwrite a newer one.
    space_writer_.setMaxThreadCount(1);
    connect(&menu_, &tray_menu::chosen, this, &CQuickmereDlg::on_command);
    connect(&menu_, &QMenu::aboutToShow, this, [this] { ++program_.statistics.count.tray_right_clicks; });
    connect(&icon_, &CTrayIcon::activated, this, [this] {
        ++program_.statistics.count.tray_double_clicks;
        ++program_.statistics.count.folder_opened;
        open_folder(program_.CurrentSyncFolder);
    });
    connect(&statistics_timer_, &QTimer::timeout, this, [this] { program_.statistics.ReportActions(); });
    statistics_timer_.start(platform::real_time(program_.settings.StatisticPeriod));
    // What the engine has reported meanwhile was not acted upon.
    connect(&dialogs_, &program_dialogs::user_logged_in, this,
            [this] { OnSyncResult(program_.observer->LastSyncResult.get().code); });
    icon_.InstallIcon(first_tip());
}

CQuickmereDlg::~CQuickmereDlg() {
    program_.observer->MainWindowHandle = platform::handle::none;
    // The box was made without a parent, so it has to be deleted here if it is still open.
    delete exit_question_;
    window_.reset(); // before the name on the bus goes, when the file manager looks for the window again
}

void CQuickmereDlg::on_message(const platform::window_message& message) {
    switch (message.number) {
    case sync_result_message:
        // While the user is logging in, results are dropped here; the last one is taken from
        // LastSyncResult when the dialog is accepted. The cast keeps the low 16 bits with their
        // sign, so 0xFFFF becomes -1.
        if (!dialogs_.is_user_logging_in()) OnSyncResult(static_cast<std::int16_t>(message.second));
        return;
    case status_message:
        // The pointer form of any_cast gives null for a record of another type, so such a message
        // is ignored instead of throwing. The other cases with a record rely on the same.
        if (const auto* const status = std::any_cast<StatusRecord>(&message.record)) OnStatus(*status);
        return;
    case file_notice_message:
        if (const auto* const notice = std::any_cast<notice_record>(&message.record))
            notices_.OnFileNotice(*notice);
        return;
    case sync_folder_missing:
        if (!dialogs_.is_user_logging_in()) dialogs_.open_missing_folder();
        return;
    case path_changed_message:
        if (const auto* const path = std::any_cast<std::string>(&message.record))
            changed_icons_.NotifyShellAttributesUpToRoot(program_.CurrentSyncFolder, *path);
        return;
    case notice_clicked: return notices_.OnNotifyClicked(message.first != 0);
    case started_again:
        // The token is set first, because on_started_again() is what opens or raises a window.
        if (const auto* const token = std::any_cast<std::string>(&message.record))
            set_activation_token(*token);
        return on_started_again();
    case database_error_message: RemoveFolderIcon(program_.CurrentSyncFolder); return restart();
    case notify_text_message: return notices_.on_notify_text();
    case space_info_message: return OnSpaceInfo();
    case guide_is_due:
        // With dialogs_ as the receiver, the timer does nothing if the dialogs are gone before the
        // delay has passed.
        QTimer::singleShot(platform::real_time(guide_delay), &dialogs_, &program_dialogs::open_guide);
        return;
    case platform::copy_data: return on_copied_data(message);
    // Closing goes straight to ExitProgram(), without the removal of the shortcut and the saving
    // of the counters that leave() does first.
    case platform::close_window: return ExitProgram(quit_by_close);
    case end_program: return leave(quit_by_user);
    }
}

void CQuickmereDlg::on_copied_data(const platform::window_message& message) {
    constexpr std::intptr_t text_type = 1;
    const auto* const bytes = std::any_cast<std::string>(&message.record);
    if (bytes && message.first == text_type) notices_.show_message(copied_text(*bytes));
}

void CQuickmereDlg::on_command(menu_command command) {
    switch (command) {
    case menu_command::open_folder: return open_folder(program_.CurrentSyncFolder);
    case menu_command::web_site: ++program_.statistics.count.web_space_opened; return open_web_page("login");
    case menu_command::account: return open_web_page("verifyEmail");
    case menu_command::tasks: return open_web_page("task ");
    case menu_command::forum: return open_web_page("bbs_pc");
    case menu_command::invite: return open_web_page("invite");
    case menu_command::help: ++program_.statistics.count.help_opened; return open_web_page("help");
    case menu_command::transfers: return dialogs_.open_transfers();
    case menu_command::options: return dialogs_.open_options();
    case menu_command::about: return dialogs_.open_about();
    case menu_command::pause: return toggle_pause();
    case menu_command::exit: return ask_to_exit();
    default: return; // greyed
    }
}

// Decides what follows a log-in, whether its result came as a message or was read after a dialog.
// A code without a case is ignored.
void CQuickmereDlg::OnSyncResult(std::int32_t code) {
    constexpr auto number = [](sync_result result) { return static_cast<std::int32_t>(result); };
    switch (code) {
    case number(sync_result::logged_in): return on_logged_in();
    case number(sync_result::refused): return dialogs_.open_login_failure();
    case number(sync_result::unreachable):
    case number(sync_result::timed_out):
    case number(sync_result::server_error):
        // A program that was logged in waits for the session timer, 10 s, and keeps its tip.
        // Before the first log-in the same codes show their text and count as a failure, with two
        // tries at once and later ones after 30 s.
        if (program_.IsLoggedIn) return login_.on_session_lost();
        [[fallthrough]];
    case other_failure:
        icon_.SetTrayTooltip(to_qstring(program_.observer->LastSyncResult.get().text));
        return login_.on_failure();
    case number(sync_result::account_invalid): return restart();
    case no_stored_account: return log_in_by_hand();
    }
}

// This can run more than once, as a lost session ends in a new log-in. From the first time on,
// IsLoggedIn changes how later failures are treated and lets AutoLogin() go ahead without the
// folder being there.
void CQuickmereDlg::on_logged_in() {
    program_.IsLoggedIn = true;
    login_.stop();
    take_activation_token(); // that of the start, if no window has needed it
    WriteFolderDesktopIni(program_.CurrentSyncFolder);
    CreateSendToShortcut(program_.CurrentSyncFolder);
    StartThroughLauncher();
    icon_.SetTrayTooltip(to_qstring(program_.observer->LastSyncResult.get().text));
    program_.profile.SetUserSyncDir(program_.CurrentSyncFolder);
    // ExitProgram() sets the flag back to "N".
    program_.profile.SetUserFlag("Y");
    if (IHalvesta2* const engine = program_.service.GetSyncEngine()) engine->Start();
}

void CQuickmereDlg::log_in_by_hand() {
    if (program_.IsLoggedIn) return restart(); // once syncing has started, the engine takes no other account
    // The engine's account data is closed and the stored account emptied before the wizard opens,
    // so a later AutoLogin() finds no account and reports that instead of trying the old one.
    if (IHalvesta2* const engine = program_.service.GetSyncEngine()) engine->CloseAccountData();
    program_.profile.SetUserAccount("");
    dialogs_.open_user_wizard();
}

void CQuickmereDlg::OnStatus(const StatusRecord& status) {
    // The menu is updated even for a status without a picture, since its items depend on more than
    // the icon.
    menu_.update();
    const auto picture = picture_of(status);
    if (!picture) return;
    icon_.SetTrayIconState(*picture);
    icon_.SetTrayTooltip(to_qstring(status.text));
}

void CQuickmereDlg::OnSpaceInfo() {
    // Writing a file waits for the disk, which may take a second while many files are synced.
    space_writer_.clear();
    // The values are read when the task runs, not when it is queued, so clearing the queue loses
    // nothing. If three reports come while the first is being written, the second task is dropped
    // and the third writes the newest values.
    space_writer_.start([this] {
        const space_info space = program_.observer->SpaceInfo.get();
        program_.profile.write_space(space.used, space.total);
    });
    menu_.update();
}

// A second start has to show the user something. An open log-in dialog comes first, then the menu
// as a window if there is no tray to click, and otherwise the folder, with a notice if one is set.
void CQuickmereDlg::on_started_again() {
    if (dialogs_.is_user_logging_in()) return dialogs_.show_login();
    if (!icon_.has_tray()) return menu_.show_as_window();
    open_folder(program_.CurrentSyncFolder);
    if (!program_.CurrentSyncFolder.empty()) notices_.show_already_running();
}

void CQuickmereDlg::toggle_pause() {
    if (IHalvesta2* const engine = program_.service.GetSyncEngine())
        program_.SyncPaused ? engine->Resume() : engine->Pause();
    // Changed only after the call above, which it decides, and before the update, which reads it
    // through describe_menu().
    program_.SyncPaused = !program_.SyncPaused;
    menu_.update();
}

// The menu calls this whenever it builds its items, so code that changes one of these values calls
// menu_.update() afterwards to have it shown.
menu_state CQuickmereDlg::describe_menu() const {
    return {.status = program_.observer->LastStatus.get(),
            .space = program_.observer->SpaceInfo.get(),
            .transfer = program_.observer->TransferState.get(),
            .account = to_qstring(program_.CurrentAccount),
            .has_sync_folder = !program_.CurrentSyncFolder.empty(),
            .is_choosing_folder = program_.IsChoosingFolder,
            .paused = program_.SyncPaused};
}

void CQuickmereDlg::ask_to_exit() {
    // Only a sync in progress with a folder set is worth a question; in any other state the
    // program leaves at once.
    const bool is_syncing = program_.observer->LastStatus.get().icon == status_icon::working;
    if (!is_syncing || program_.CurrentSyncFolder.empty()) return leave(quit_by_user);
    // Choosing the command again while the question is open raises the same box instead of adding
    // another.
    if (!exit_question_) {
        exit_question_ =
            new QMessageBox(QMessageBox::Warning, LoadLocaleString(shared_text::product_name),
                            LoadLocaleString(text_id::exit_question), QMessageBox::Yes | QMessageBox::No);
        exit_question_->setWindowModality(Qt::NonModal); // a modal one would lock the tray icon
        exit_question_->setDefaultButton(QMessageBox::No);
        exit_question_->setAttribute(Qt::WA_DeleteOnClose);
        connect(exit_question_, &QMessageBox::finished, this, [this](int answer) {
            if (answer == QMessageBox::Yes) leave(quit_by_user);
        });
    }
    bring_to_front(*exit_question_);
}

// If the program is already ending, leave() returns at once, but the login is still forgotten and
// the restart still requested.
void CQuickmereDlg::restart() {
    ForgetLogin(program_.service.GetSyncEngine());
    program_.RestartOnExit = true;
    leave(quit_by_user);
}

void CQuickmereDlg::leave(exit_code code) {
    // Checked here as well as in ExitProgram(), so that a second request to leave does not repeat
    // the clean-up.
    if (program_.ended) return;
    DeleteSendToShortcut();
    program_.statistics.SaveCounters();
    ExitProgram(code);
}

// Ends every event loop, also those of dialogs; unlike QCoreApplication::quit, no window can prevent it.
void CQuickmereDlg::ExitProgram(exit_code code) {
    // The first exit code wins: a close that arrives after the user has chosen to exit changes
    // nothing.
    if (program_.ended) return;
    program_.ended = code;
    program_.profile.SetUserFlag("N");
    window_.reset();
    QCoreApplication::exit(code);
}

} // namespace client

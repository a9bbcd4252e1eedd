/*
 * Logs in with the stored account and keeps the timers for the next try. AutoLogin() takes the
 * account from the profile and its name and digest from the engine's account store, then either
 * hands them to the engine or posts to the main window what prevents it. The main window answers
 * failures by calling on_failure() or on_session_lost(), which lead back to AutoLogin().
 */
#include "client/window/automatic_login.h"

#include "client/account/data_files.h"
#include "client/messages.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/files.h"

namespace client {
namespace {

constexpr std::uint32_t retry_delay = 30'000, session_delay = 10'000;
constexpr std::uint32_t not_logged_in_text = 311;

// Posts a result as the engine's events do.
void post_result(SyncObserver& observer, std::int32_t code) {
    // The text is stored before the message is posted, because the main window reads it from
    // LastSyncResult when it handles the code.
    observer.LastSyncResult.set({code, to_utf8(LoadLocaleString(not_logged_in_text))});
    platform::post_window_message(observer.MainWindowHandle, {.number = sync_result_message, .second = code});
}

} // namespace

automatic_login::automatic_login(program& owner) : program_(owner) {
    retry_timer_.setInterval(platform::real_time(retry_delay));
    session_timer_.setInterval(platform::real_time(session_delay));
    for (QTimer* const timer : {&retry_timer_, &session_timer_}) {
        timer->setSingleShot(true);
        QObject::connect(timer, &QTimer::timeout, timer, [this] { AutoLogin(); });
    }
}

bool automatic_login::AutoLogin() {
    SyncObserver& observer = *program_.observer;
    const std::string account = program_.profile.GetUserAccount();
    if (account.empty()) return post_result(observer, no_stored_account), true;

    program_.CurrentAccount = account;
    observer.CurrentUiMode = ui_mode::main_window;
    IHalvesta2* const engine = program_.service.GetSyncEngine();
    if (!engine) return false;
    if (!OpenAccountStore(engine, account))
        return post_result(observer, static_cast<std::int32_t>(sync_result::server_error)), true;

    std::string name, digest;
    plugin_support::CStringSetter set_name(&name), set_digest(&digest);
    engine->GetAccount(&set_name, &set_digest);
    // A store without a folder leaves the folder that the program already has.
    if (const std::string folder = GetStoredSyncFolder(engine); !folder.empty())
        program_.CurrentSyncFolder = folder;
    if (name.empty() || digest.empty() || program_.CurrentSyncFolder.empty()) {
        post_result(observer, no_stored_account);
    } else if (program_.IsLoggedIn || plugin_support::is_directory(program_.CurrentSyncFolder)) {
        // Once syncing has started, the engine waits for a missing folder by itself.
        engine->LoginWithDigest(static_cast<std::uint32_t>(name.size()), name.data(),
                                static_cast<std::uint32_t>(digest.size()), digest.data());
    } else {
        platform::post_window_message(observer.MainWindowHandle, {.number = sync_folder_missing});
    }
    return true;
}

void automatic_login::stop() {
    retry_timer_.stop();
    session_timer_.stop();
}

// The count goes from 2 to 1 to 0 on the first two failures, each of which logs in at once. The
// third and later ones start the timer, since nothing here raises the count again.
void automatic_login::on_failure() {
    if (LoginRetryCount > 0) {
        --LoginRetryCount;
        AutoLogin();
    } else {
        retry_timer_.start();
    }
}

} // namespace client

// What the program's windows share.
#pragma once

#include "client/account/appsetting.h"
#include "client/engine/download_service.h"
#include "client/notice/taskbar_notify.h"
#include "client/statistics/task_statistic.h"
#include "shell/common/user_profile.h"

#include <optional>

namespace client {

// How the program ends.
enum exit_code : int {
    quit_by_request = 0, // a signal or a log-off; also a start while Norvek runs already
    quit_by_user = 1,    // also before it starts itself again
    quit_by_close = 2,   // another component has closed the main window
    cannot_start = 3,
};

// What a new account logs in with. The log-in page takes it, so that the password is kept nowhere else.
struct pending_login {
    QString account, password, computer_name;
};

// Made at the start of the program and passed to its windows. Only the GUI thread uses it; `observer` alone
// is shared with the frame thread.
struct program {
    com_ptr<SyncObserver> observer = platform::make_object<SyncObserver>();
    DownloadService service{*observer};
    CAppsetting settings;
    quickmere_task_statistic statistics{service};
    shell::user_profile profile = shell::user_profile::InitUserProfile();
    taskbar_notices notices{*observer};

    pending_login PendingLogin;
    std::string CurrentAccount;    // of the session
    std::string CurrentSyncFolder; // empty while it is unknown
    bool IsLoggedIn = false;       // set by the first successful log-in and never cleared
    bool IsChoosingFolder = false; // logged in by hand, and not syncing yet
    bool SyncPaused = false;
    bool RestartOnExit = false;     // the program starts itself again when it has ended
    std::optional<exit_code> ended; // set when the program is to end
};

} // namespace client

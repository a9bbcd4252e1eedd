#pragma once

#include "client/shell/changed_icons.h"
#include "client/tray/tray_icon.h"
#include "client/window/automatic_login.h"
#include "client/window/dialogs.h"
#include "client/window/user_notices.h"
#include "platform/ipc/window.h"

#include <QMessageBox>
#include <QPointer>
#include <QThreadPool>

namespace client {

// The program's main window, which is never shown. It receives the engine's events and those of other
// processes, owns the tray icon with its menu, and carries out what the user chooses there.
class CQuickmereDlg : public QObject {
public:
    explicit CQuickmereDlg(program& owner); // throws a start_failure if nobody could find the window
    ~CQuickmereDlg() override;

    platform::handle handle() const { return window_.get(); }

    bool AutoLogin() { return login_.AutoLogin(); }
    // Lets the user log in, also if an account is stored.
    void log_in_by_hand();
    void show_package_wizard() { dialogs_.open_package_wizard(); } // in place of logging in

    // Ends the program in order, without a question, as a signal or a log-off asks for.
    void quit() { leave(quit_by_request); }

private:
    void on_message(const platform::window_message& message);
    void on_command(menu_command command);
    void on_copied_data(const platform::window_message& message);

    void OnSyncResult(std::int32_t code);
    void on_logged_in();
    void OnStatus(const StatusRecord& status);
    void OnSpaceInfo();
    void on_started_again();
    void toggle_pause();
    menu_state describe_menu() const;

    void ask_to_exit();
    // Ends the program because the account's data must be fetched anew, and starts it again.
    void restart();
    // Ends the program because the user leaves. What this session has counted is kept.
    void leave(exit_code code);
    void ExitProgram(exit_code code);

    program& program_;
    user_notices notices_;
    automatic_login login_;
    program_dialogs dialogs_{program_, login_};
    tray_menu menu_;
    CTrayIcon icon_;
    QTimer statistics_timer_;
    QPointer<QMessageBox> exit_question_;
    platform::unique_handle window_;
    changed_icons changed_icons_;
    QThreadPool space_writer_; // one thread
};

} // namespace client

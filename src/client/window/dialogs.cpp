/*
 * Creates the program's dialogs and keeps track of them. Ordinary ones go through open(), which
 * raises a window of the same class if there is one; the four for logging in go through
 * open_login(), which also holds back the automatic log-in. Both end in show(), where a window
 * gets its owner and is set to delete itself when closed.
 */
#include "client/window/dialogs.h"

#include "client/dialogs/about_dialog.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/guide/guide_wizard.h"
#include "client/dialogs/login_failure_dialog.h"
#include "client/dialogs/missing_folder_dialog.h"
#include "client/dialogs/options/option_dialog.h"
#include "client/dialogs/transfers/file_trans_detail_dialog.h"
#include "client/dialogs/wizard/package_wizard.h"
#include "client/dialogs/wizard/user_wizard.h"

#include <QApplication>
#include <QPixmapCache>

namespace client {

template <class Window, class... Arguments>
bool program_dialogs::open(Arguments&... arguments) {
    for (QWidget* const widget : QApplication::topLevelWidgets())
        if (auto* const window = qobject_cast<Window*>(widget)) return bring_to_front(*window), false;
    show(new Window(arguments...));
    return true;
}

void program_dialogs::show(QWidget* window) {
    // The handler forgets a window that has deleted itself and deletes the remaining ones with
    // this object.
    open_.add(window);
    window->setAttribute(Qt::WA_DeleteOnClose);
    // Qt keeps the pictures of its controls, but the next window draws its own again.
    connect(window, &QObject::destroyed, &QPixmapCache::clear);
    open_window(*window);
}

void program_dialogs::open_options() {
    if (open<COptionDlg>(program_)) ++program_.statistics.count.operations_opened;
}
void program_dialogs::open_transfers() {
    open<CFileTransDetailDlg>(program_);
}
void program_dialogs::open_guide() {
    open<CGuideWizard>(program_);
}
void program_dialogs::open_about() {
    open<CAboutDlg>();
}

void program_dialogs::open_user_wizard() {
    open_login(new CUserWizard(program_));
}
void program_dialogs::open_package_wizard() {
    open_login(new CPackageWizard(program_));
}
void program_dialogs::open_login_failure() {
    open_login(new CAutoLoginFailDlg(program_));
}
void program_dialogs::open_missing_folder() {
    open_login(new CUserDirMissDlg(program_));
}

// It does not look for a log-in dialog that is already open, so callers check is_user_logging_in()
// first.
void program_dialogs::open_login(QDialog* dialog) {
    automatic_login_.stop();
    is_user_logging_in_ = true;
    login_ = dialog;
    connect(dialog, &QDialog::accepted, this, [this] {
        // Cleared before the signal, because the main window answers it by handling the last
        // result, which may open another of these dialogs and set the flag again.
        is_user_logging_in_ = false;
        Q_EMIT user_logged_in();
    });
    show(dialog);
}

void program_dialogs::show_login() {
    if (login_) bring_to_front(*login_);
}

} // namespace client

#pragma once

#include "client/window/automatic_login.h"

#include <QDialog>
#include <QObjectCleanupHandler>
#include <QPointer>

namespace client {

// Opens the program's dialogs. There is one of each kind: to open it again brings it to the front. None of
// them outlives this object.
class program_dialogs : public QObject {
    Q_OBJECT

public:
    program_dialogs(program& owner, automatic_login& login) : program_(owner), automatic_login_(login) {}

    void open_options();
    void open_transfers();
    void open_guide();
    void open_about();

    // These four are for a user who has to log in. Only one is open at a time; it ends with a log-in, or ends
    // the program. Until then there is no automatic one.
    void open_user_wizard();
    void open_package_wizard();
    void open_login_failure();
    void open_missing_folder();
    // Returns true from the opening of one of the four until it has ended with a log-in.
    bool is_user_logging_in() const { return is_user_logging_in_; }
    void show_login();

Q_SIGNALS:
    void user_logged_in();

private:
    // Returns false if there was one already.
    template <class Window, class... Arguments>
    bool open(Arguments&... arguments);
    void show(QWidget* window);
    void open_login(QDialog* dialog);

    program& program_;
    automatic_login& automatic_login_;
    QObjectCleanupHandler open_;
    QPointer<QDialog> login_;
    bool is_user_logging_in_ = false;
};

} // namespace client

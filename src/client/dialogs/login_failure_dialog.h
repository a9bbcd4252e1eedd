#pragma once

#include "client/dialogs/common/engine_results.h"
#include "client/dialogs/common/status_line.h"
#include "client/program.h"

#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <optional>

namespace client {

// Asks for the account's password when the service has refused the stored one. It is accepted once the user
// is logged in; every other way out ends the program.
class CAutoLoginFailDlg : public QDialog {
    Q_OBJECT

public:
    explicit CAutoLoginFailDlg(program& owner);

    void reject() override;

private:
    void log_in();
    void OnLoginResult(int code);
    void switch_account();
    void set_waiting(bool waits);

    program& program_;
    QLineEdit *const account_, *const password_;
    status_line* const status_;
    QPushButton *const log_in_, *const quit_, *const switch_account_;
    std::optional<login_results> results_;
};

} // namespace client

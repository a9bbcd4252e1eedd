#pragma once

#include "client/dialogs/common/engine_results.h"
#include "client/dialogs/wizard/account_page.h"

namespace client {

// The page on which the user logs in. After a registration it logs in by itself, with the new account.
class CWizardLoginDlg : public account_page {
    Q_OBJECT

public:
    explicit CWizardLoginDlg(program& owner, QWidget* parent = nullptr);
    ~CWizardLoginDlg() override;

    void OnShow() override;
    void OnNext() override { Login(); }
    void Login();

private:
    void OnLoginResult(int code);
    void on_logged_in();
    void on_field_left(QLineEdit* field) override;

    std::string sent_account_;
    bool is_logged_in_ = false;
    std::optional<login_results> results_; // from the first request until a log-in succeeds
};

} // namespace client

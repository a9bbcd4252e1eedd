#pragma once

#include "client/dialogs/common/engine_results.h"
#include "client/dialogs/wizard/account_page.h"

namespace client {

// The page on which the user registers an account. The log-in page then logs in with it.
class CWizardRegDlg : public account_page {
    Q_OBJECT

public:
    // `account_exists` is the text that says what to do with an account that exists already.
    explicit CWizardRegDlg(program& owner, std::uint32_t account_exists = 265, QWidget* parent = nullptr);

    void OnNext() override { Register(); }
    void Register();

private:
    void OnRegisterResult(int code);
    void on_registered();
    void on_field_left(QLineEdit* field) override;

    const std::uint32_t account_exists_;
    QLineEdit* const confirmation_;
    const register_results results_;
};

} // namespace client

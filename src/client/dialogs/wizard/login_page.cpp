#include "client/dialogs/wizard/login_page.h"

#include "client/account/data_files.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"

namespace client {
namespace {

constexpr std::uint32_t logged_in_text = 221;

} // namespace

CWizardLoginDlg::CWizardLoginDlg(program& owner, QWidget* parent)
    : account_page(owner, "login.png", parent) {}

CWizardLoginDlg::~CWizardLoginDlg() {
    if (is_logged_in_) program_.settings.Save();
}

void CWizardLoginDlg::OnShow() {
    account_page::OnShow();
    ++program_.statistics.count.wizard.login_page_shown;
    if (program_.PendingLogin.account.isEmpty()) return;
    const pending_login login = std::exchange(program_.PendingLogin, {});
    account_->setText(login.account);
    password_->setText(login.password);
    computer_name_->setText(login.computer_name);
    Login();
}

void CWizardLoginDlg::Login() {
    if (show_first_error({{account_, account_error()},
                          {password_, password_->text().isEmpty() ? shared_text::password_missing : 0U},
                          {computer_name_, computer_name_error()}}))
        return;
    sent_account_ = to_utf8(account_->text());
    if (!OpenAccountStore(program_.service.GetSyncEngine(), sent_account_))
        return status_->show_error(shared_text::service_failed);
    results_.emplace(*program_.observer, ui_mode::login_page, [this](int code) { OnLoginResult(code); });
    send(&IHalvesta2::Login, shared_text::logging_in);
}

void CWizardLoginDlg::OnLoginResult(int code) {
    if (!is_waiting() || code == static_cast<int>(sync_result::logging_in)) return;
    stop_waiting(password_);
    if (code == static_cast<int>(sync_result::logged_in)) return on_logged_in();
    if (const std::uint32_t error = login_error(code)) status_->show_error(error);
}

void CWizardLoginDlg::on_logged_in() {
    results_.reset();
    // Also those that were entered for a registration.
    for (QLineEdit* const field : window()->findChildren<QLineEdit*>())
        if (field->echoMode() == QLineEdit::Password) field->setText({});
    status_->show_progress(logged_in_text);
    is_logged_in_ = true;
    program_.IsLoggedIn = program_.IsChoosingFolder = true;
    program_.CurrentAccount = sent_account_;
    program_.settings.ComputerName = to_utf8(computer_name_->text());
    ++program_.statistics.count.wizard.logged_in;
    if (AccountHasSyncFolder(program_.service.GetSyncEngine(), sent_account_))
        Q_EMIT go_on();
    else
        Q_EMIT has_no_folder();
}

void CWizardLoginDlg::on_field_left(QLineEdit* field) {
    if (field == account_ && !account_->text().isEmpty()) show_error_or_none(account_error());
}

} // namespace client

#include "client/dialogs/login_failure_dialog.h"

#include "client/account/data_files.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/com/bstr.h"

#include <QFormLayout>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    explanation = 550,
    log_in = 551,
    switch_account = 553,
};
} // namespace text_id

} // namespace

CAutoLoginFailDlg::CAutoLoginFailDlg(program& owner)
    : program_(owner), account_(with_id(new QLineEdit, 1025)), password_(with_id(new QLineEdit, 1026)),
      status_(with_id(new status_line, 1027)),
      log_in_(with_id(new QPushButton(LoadLocaleString(text_id::log_in)), 1)),
      quit_(with_id(new QPushButton(LoadLocaleString(shared_text::quit)), 2)),
      switch_account_(with_id(new QPushButton(LoadLocaleString(text_id::switch_account)), 1000)) {
    constexpr int max_password_length = 128;
    auto* const banner = with_id(new COptionBanner, 1024);
    banner->SetImage("before_login.png", 500, 160);
    auto* const explanation = new QLabel(LoadLocaleString(text_id::explanation));
    explanation->setWordWrap(true);
    account_->setText(to_qstring(GetStoredAccountName(owner.service.GetSyncEngine())));
    account_->setReadOnly(true);
    password_->setEchoMode(QLineEdit::Password);
    password_->setMaxLength(max_password_length);
    status_->setMinimumHeight(2 * fontMetrics().lineSpacing());
    log_in_->setDefault(true);

    auto* const form = new QFormLayout;
    form->addRow(make_label(shared_text::account, account_), account_);
    form->addRow(make_label(shared_text::password, password_), password_);
    auto* const buttons = new QHBoxLayout;
    buttons->addWidget(switch_account_);
    buttons->addStretch();
    buttons->addWidget(log_in_);
    buttons->addWidget(quit_);
    QVBoxLayout* const layout = make_window_layout(*this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addWidget(explanation);
    layout->addLayout(form);
    layout->addWidget(status_);
    layout->addLayout(buttons);
    password_->setFocus();

    connect(log_in_, &QPushButton::clicked, this, &CAutoLoginFailDlg::log_in);
    connect(quit_, &QPushButton::clicked, this, &CAutoLoginFailDlg::reject);
    connect(switch_account_, &QPushButton::clicked, this, &CAutoLoginFailDlg::switch_account);
    results_.emplace(*owner.observer, ui_mode::login_failure, [this](int code) { OnLoginResult(code); });
}

void CAutoLoginFailDlg::log_in() {
    if (password_->text().isEmpty()) return status_->show_error(shared_text::password_missing);
    IHalvesta2* const engine = program_.service.GetSyncEngine();
    const platform::unique_bstr name(account_->text().toStdU16String());
    const platform::unique_bstr password(password_->text().toStdU16String());
    if (!engine || engine->Login(name.get(), password.get()) != S_OK)
        return status_->show_error(shared_text::service_failed);
    status_->show_progress(shared_text::logging_in);
    set_waiting(true);
}

// The engine also logs in by itself, and reports that here too.
void CAutoLoginFailDlg::OnLoginResult(int code) {
    set_waiting(code == static_cast<int>(sync_result::logging_in));
    if (code == static_cast<int>(sync_result::logging_in)) status_->show_progress(shared_text::logging_in);
    const bool is_unreachable = code == static_cast<int>(sync_result::unreachable);
    const std::uint32_t error = is_unreachable ? shared_text::service_failed : login_error(code);
    if (error) status_->show_error(error);
    if (code != static_cast<int>(sync_result::logged_in)) return;
    results_.reset();
    password_->clear();
    program_.settings.Save();
    accept();
}

void CAutoLoginFailDlg::switch_account() {
    if (program_.CurrentSyncFolder.empty()) return;
    const bool is_forgotten = forget_login(*this, program_);
    RemoveFolderIcon(program_.CurrentSyncFolder);
    if (is_forgotten) restart_program_now(program_);
}

void CAutoLoginFailDlg::reject() {
    if (quit_->isEnabled()) end_program_now(program_);
}

void CAutoLoginFailDlg::set_waiting(bool waits) {
    for (QWidget* const control : std::initializer_list<QWidget*>{password_, log_in_, quit_, switch_account_})
        control->setEnabled(!waits);
    if (waits) return;
    password_->setFocus();
    password_->selectAll();
}

} // namespace client

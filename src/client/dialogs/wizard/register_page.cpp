#include "client/dialogs/wizard/register_page.h"

#include "client/dialogs/common/colors.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "client/window/web_pages.h"

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    none = 0,
    agreement = 261,
    password_short = 262,
    confirmation_differs = 263,
    registering = 264,
    refused = 266,
    confirmation_missing = 303,
    confirmation = 443,
};
} // namespace text_id

// Returns the text of what is wrong with a new password, or 0.
std::uint32_t password_error(const QLineEdit& field) {
    constexpr int min_length = 6;
    if (field.text().isEmpty()) return shared_text::password_missing;
    return field.text().size() < min_length ? text_id::password_short : text_id::none;
}

} // namespace

CWizardRegDlg::CWizardRegDlg(program& owner, std::uint32_t account_exists, QWidget* parent)
    : account_page(owner, "register.png", parent), account_exists_(account_exists),
      confirmation_(add_password_field(2, text_id::confirmation, 1005)),
      results_(*owner.observer, [this](int code) { OnRegisterResult(code); }) {
    setTabOrder(password_, confirmation_);

    auto* const agreement = with_id(new QLabel, 1038);
    agreement->setText(
        QString("<a href=\"agreement\" style=\"color: %1\">%2</a>")
            .arg(link_color(palette()).name(), LoadLocaleString(text_id::agreement).toHtmlEscaped()));
    agreement->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
    connect(agreement, &QLabel::linkActivated, this,
            [](const QString& page) { open_web_page(to_utf8(page)); });
    form_->addRow(nullptr, agreement);
}

void CWizardRegDlg::Register() {
    const auto confirmation_error = [this]() -> std::uint32_t {
        if (confirmation_->text().isEmpty()) return text_id::confirmation_missing;
        const bool is_same = confirmation_->text().compare(password_->text(), Qt::CaseInsensitive) == 0;
        return is_same ? text_id::none : text_id::confirmation_differs;
    };
    if (!show_first_error({{account_, account_error()},
                           {password_, password_error(*password_)},
                           {confirmation_, confirmation_error()},
                           {computer_name_, computer_name_error()}}))
        send(&IHalvesta2::Register, text_id::registering);
}

void CWizardRegDlg::OnRegisterResult(int code) {
    if (!is_waiting()) return;
    stop_waiting(account_);
    switch (static_cast<register_result>(code)) {
    case register_result::accepted: return on_registered();
    case register_result::name_taken: return status_->show_error(account_exists_);
    case register_result::failed: return status_->show_error(shared_text::service_failed);
    case register_result::refused: return status_->show_error(text_id::refused);
    }
}

void CWizardRegDlg::on_registered() {
    program_.PendingLogin = {account_->text(), password_->text(), computer_name_->text()};
    for (QLineEdit* const field : {account_, password_, confirmation_}) field->setText({});
    status_->clear();
    Q_EMIT go_on();
}

void CWizardRegDlg::on_field_left(QLineEdit* field) {
    if (field == account_) show_error_or_none(account_error());
    if (field == password_ || field == confirmation_) show_error_or_none(password_error(*field));
    if (field == computer_name_ && computer_name_error()) status_->show_error(computer_name_error());
}

} // namespace client

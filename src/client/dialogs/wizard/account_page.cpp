#include "client/dialogs/wizard/account_page.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/text/account_names.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/com/bstr.h"
#include "platform/process/machine.h"

#include <QFocusEvent>
#include <QValidator>
#include <algorithm>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    none = 0,
    account_missing = 257,
    account_invalid = 258,
    computer_name_missing = 259,
    computer_name_invalid = 260,
    computer_name = 442,
};
} // namespace text_id

// Leaves out blanks, which come with pasted addresses. Their number does not count for the limit.
class account_text : public QValidator {
public:
    using QValidator::QValidator;

private:
    State validate(QString& input, int& cursor) const override {
        constexpr int max_length = 55;
        const auto is_blank = [](QChar c) { return c.isSpace(); };
        cursor -= static_cast<int>(std::count_if(input.cbegin(), input.cbegin() + cursor, is_blank));
        input.removeIf(is_blank);
        return input.size() <= max_length ? Acceptable : Invalid;
    }
};

} // namespace

account_page::account_page(program& owner, std::string_view picture, QWidget* parent)
    : wizard_page(parent), program_(owner), account_(add_field(0, shared_text::account, 1003)),
      password_(add_password_field(1, shared_text::password, 1002)),
      computer_name_(add_field(2, text_id::computer_name, 1006)), status_(with_id(new status_line, 1011)) {
    account_->setValidator(new account_text(account_));
    computer_name_->setText(to_qstring(platform::host_name().value_or("")));
    form_->setContentsMargins({});

    auto* const banner = with_id(new COptionBanner, 1017);
    banner->SetImage(picture, 500, 160);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addWidget(inputs_);
    layout->addWidget(status_);
    layout->addStretch();
}

QLineEdit* account_page::add_field(int row, std::uint32_t label, int id) {
    auto* const field = with_id(new QLineEdit, id);
    field->installEventFilter(this);
    form_->insertRow(row, make_label(label, field), field);
    return field;
}

QLineEdit* account_page::add_password_field(int row, std::uint32_t label, int id) {
    constexpr int max_password_length = 128;
    QLineEdit* const field = add_field(row, label, id);
    field->setEchoMode(QLineEdit::Password);
    field->setMaxLength(max_password_length);
    return field;
}

void account_page::OnShow() {
    status_->clear();
    account_->setFocus();
}

std::uint32_t account_page::account_error() const {
    if (account_->text().isEmpty()) return text_id::account_missing;
    return IsValidEmail(to_utf8(account_->text())) ? text_id::none : text_id::account_invalid;
}

std::uint32_t account_page::computer_name_error() const {
    if (computer_name_->text().isEmpty()) return text_id::computer_name_missing;
    return IsValidPassword(to_utf8(computer_name_->text())) ? text_id::none : text_id::computer_name_invalid;
}

bool account_page::show_first_error(std::initializer_list<checked_field> fields) {
    for (const auto& [field, error] : fields) {
        if (error == 0) continue;
        field->setFocus();
        status_->show_error(error);
        return true;
    }
    return false;
}

void account_page::show_error_or_none(std::uint32_t error) {
    error ? status_->show_error(error) : status_->clear();
}

void account_page::send(engine_request request, std::uint32_t progress_text) {
    IHalvesta2* const engine = program_.service.GetSyncEngine();
    const platform::unique_bstr name(account_->text().toStdU16String());
    const platform::unique_bstr password(password_->text().toStdU16String());
    if (!engine || (engine->*request)(name.get(), password.get()) != S_OK)
        return status_->show_error(shared_text::service_failed);
    inputs_->setEnabled(false);
    status_->show_progress(progress_text);
    Q_EMIT waits(true);
}

void account_page::stop_waiting(QLineEdit* next_focus) {
    inputs_->setEnabled(true);
    next_focus->setFocus();
    Q_EMIT waits(false);
}

bool account_page::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::FocusOut) {
        // A menu or another window only borrows the focus.
        const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
        if (reason != Qt::PopupFocusReason && reason != Qt::ActiveWindowFocusReason)
            on_field_left(static_cast<QLineEdit*>(object));
    }
    return wizard_page::eventFilter(object, event);
}

} // namespace client

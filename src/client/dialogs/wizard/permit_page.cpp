#include "client/dialogs/wizard/permit_page.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/text/locale.h"

#include <QVBoxLayout>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t { welcome = 422, register_account = 423, log_in = 424 };
} // namespace text_id

} // namespace

CWizardPermitDlg::CWizardPermitDlg(program& owner, QWidget* parent)
    : wizard_page(parent), program_(owner),
      registers_(with_id(new QRadioButton(LoadLocaleString(text_id::register_account)), 1000)),
      logs_in_(with_id(new QRadioButton(LoadLocaleString(text_id::log_in)), 1001)) {
    auto* const banner = with_id(new COptionBanner, 1016);
    banner->SetImage("before_login.png", 500, 160);
    auto* const welcome = new QLabel(LoadLocaleString(text_id::welcome));
    welcome->setWordWrap(true);
    registers_->setChecked(true);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addWidget(welcome);
    layout->addWidget(registers_);
    layout->addWidget(logs_in_);
    layout->addStretch();
    ++owner.statistics.count.wizard.first_page_shown;
}

void CWizardPermitDlg::OnShow() {
    (registers_->isChecked() ? registers_ : logs_in_)->setFocus();
}

void CWizardPermitDlg::OnNext() {
    wizard_counters& count = program_.statistics.count.wizard;
    if (registers_->isChecked()) {
        ++count.registration_chosen;
        ++count.registration_page_shown;
        Q_EMIT go_on();
    } else {
        ++count.login_chosen;
        Q_EMIT go_on(2); // past the page for registering
    }
}

} // namespace client

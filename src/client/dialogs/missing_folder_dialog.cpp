#include "client/dialogs/missing_folder_dialog.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/images/skin_static.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"

#include <QPushButton>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t { explanation = 215, log_in_again = 554 };
} // namespace text_id

constexpr int banner_width = 500;

} // namespace

CUserDirMissDlg::CUserDirMissDlg(program& owner) : program_(owner) {
    auto* const banner = with_id(new COptionBanner, 1022);
    banner->SetImage("before_login.png", banner_width, 160);
    const QString folder =
        fontMetrics().elidedText(shown_path(owner.CurrentSyncFolder), Qt::ElideMiddle, banner_width);
    auto* const explanation = with_id(new CSkinXStatic, 1023);
    explanation->setText(FormatLocaleString(text_id::explanation, {folder}));
    explanation->setWordWrap(true);

    auto* const log_in = with_id(new QPushButton(LoadLocaleString(text_id::log_in_again)), 1);
    auto* const quit = with_id(new QPushButton(LoadLocaleString(shared_text::quit)), 2);
    quit->setDefault(true);
    connect(log_in, &QPushButton::clicked, this, &CUserDirMissDlg::log_in_again);
    connect(quit, &QPushButton::clicked, this, &CUserDirMissDlg::reject);

    auto* const buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(log_in);
    buttons->addWidget(quit);
    QVBoxLayout* const layout = make_window_layout(*this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addWidget(explanation);
    layout->addLayout(buttons);
    quit->setFocus();
}

void CUserDirMissDlg::log_in_again() {
    if (forget_login(*this, program_)) restart_program_now(program_);
}

void CUserDirMissDlg::reject() {
    end_program_now(program_);
}

} // namespace client

#include "client/dialogs/wizard/finish_ex_page.h"

#include "client/account/data_files.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/shell/shell_integration.h"
#include "client/text/locale.h"

#include <QVBoxLayout>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t { ready = 480, open_folder = 481 };
} // namespace text_id

} // namespace

CWizardFinishDlgEx::CWizardFinishDlgEx(program& owner, QWidget* parent)
    : wizard_page(parent), program_(owner),
      opens_folder_(with_id(new QCheckBox(LoadLocaleString(text_id::open_folder)), 1110)) {
    auto* const banner = with_id(new COptionBanner, 1108);
    banner->SetImage("finishex.png", 500, 294);
    auto* const ready = new QLabel(LoadLocaleString(text_id::ready));
    ready->setWordWrap(true);
    opens_folder_->setChecked(true);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addWidget(ready);
    layout->addWidget(opens_folder_);
    layout->addStretch();
}

void CWizardFinishDlgEx::OnShow() {
    const std::string folder = GetStoredSyncFolder(program_.service.GetSyncEngine());
    if (!folder.empty()) program_.CurrentSyncFolder = folder;
    program_.profile.SetUserAccount(program_.CurrentAccount);
    program_.profile.SetUserSyncDir(program_.CurrentSyncFolder);
    program_.profile.SetUserFlag("Y");
}

void CWizardFinishDlgEx::OnFinish() {
    if (opens_folder_->isChecked()) open_folder(program_.CurrentSyncFolder);
    Q_EMIT done();
}

} // namespace client

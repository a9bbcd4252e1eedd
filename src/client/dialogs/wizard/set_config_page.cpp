#include "client/dialogs/wizard/set_config_page.h"

#include "client/account/data_files.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/machine/folder_checks.h"
#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "plugin_support/files/files.h"

#include <QEvent>
#include <QRadioButton>
#include <QVBoxLayout>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    logged_in_as = 340,
    warning = 346,
    folder = 460,
    missing_folder = 461,
    choices = 462, // for each, a label and what it means
};
} // namespace text_id

} // namespace

CWizardSetConfigDlg::CWizardSetConfigDlg(program& owner, QWidget* parent)
    : wizard_page(parent), program_(owner), account_(with_id(new CSkinXStatic, 1128)),
      folder_(with_id(new CSkinXStatic, 1129)), choices_(new QButtonGroup(this)),
      status_(with_id(new status_line, 1130)) {
    auto* const banner = with_id(new COptionBanner, 1103);
    banner->SetImage("after_login.png", 500, 160);
    folder_->setWordWrap(true);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addWidget(account_);
    layout->addWidget(folder_);
    for (const int choice : {set_up_anew, merge, continue_as_before}) {
        const std::uint32_t text = text_id::choices + 2 * choice;
        auto* const button = with_id(new QRadioButton(LoadLocaleString(text)), 1104 + choice);
        auto* const meaning = new QLabel(LoadLocaleString(text + 1));
        meaning->setWordWrap(true);
        meaning->setIndent(24);
        button->setAccessibleDescription(meaning->text());
        choices_->addButton(button, choice);
        if (choice != set_up_anew) ways_on_ << button << meaning;
        layout->addWidget(button);
        layout->addWidget(meaning);
    }
    choices_->button(set_up_anew)->setChecked(true);
    layout->addWidget(status_);
    layout->addStretch();
}

void CWizardSetConfigDlg::OnShow() {
    account_->setText(FormatLocaleString(text_id::logged_in_as, {to_qstring(program_.CurrentAccount)}));
    look_for_folder();
    choices_->checkedButton()->setFocus();
}

bool CWizardSetConfigDlg::event(QEvent* event) {
    if (event->type() == QEvent::WindowActivate) look_for_folder(); // the user may have attached its disk
    return wizard_page::event(event);
}

void CWizardSetConfigDlg::look_for_folder() {
    const std::string folder = GetStoredSyncFolder(program_.service.GetSyncEngine());
    const bool exists = plugin_support::is_directory(folder);
    const bool is_usable = exists && !HoldsOwnData(folder);
    folder_->setText(
        FormatLocaleString(exists ? text_id::folder : text_id::missing_folder, {shown_path(folder)}));
    if (exists && !is_usable)
        status_->show_error(static_cast<std::uint32_t>(folder_fault::not_allowed), {proposed_sync_folder()});
    for (QWidget* const each : ways_on_) each->setEnabled(is_usable);
    if (!is_usable) choices_->button(set_up_anew)->setChecked(true);
}

void CWizardSetConfigDlg::OnNext() {
    const int chosen = choices_->checkedId();
    look_for_folder();
    if (!choices_->button(chosen)->isEnabled()) return;
    switch (chosen) {
    case set_up_anew:
        DeleteAccountInfoFile(program_.CurrentAccount);
        if (forget_sync_data()) Q_EMIT has_no_folder();
        return;
    case merge:
        if (forget_sync_data()) go_on_with_folder();
        return;
    case continue_as_before:
        return ask(*this, LoadLocaleString(text_id::warning), [this] { go_on_with_folder(); });
    }
}

// With the old data, what is missing in the folder would be deleted on every computer.
bool CWizardSetConfigDlg::forget_sync_data() {
    IHalvesta2* const engine = program_.service.GetSyncEngine();
    const bool is_forgotten = engine && engine->ResetSyncData() == S_OK;
    if (!is_forgotten) status_->show_error(shared_text::failed);
    return is_forgotten;
}

void CWizardSetConfigDlg::go_on_with_folder() {
    IHalvesta2* const engine = program_.service.GetSyncEngine();
    const std::string folder = GetStoredSyncFolder(engine);
    if (!plugin_support::is_directory(folder)) return look_for_folder();
    if (engine->Start() != S_OK) return status_->show_error(shared_text::failed);
    program_.IsChoosingFolder = false;
    program_.CurrentSyncFolder = folder;
    WriteFolderDesktopIni(folder);
    CreateSendToShortcut(folder);
    Q_EMIT go_on(2); // past the page on which a folder is chosen
}

} // namespace client

#include "client/dialogs/wizard/finish_page.h"

#include "client/account/data_files.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/messages.h"
#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/com/bstr.h"
#include "platform/text/text.h"
#include "plugin_support/files/files.h"
#include "shell/common/virtual_disk.h"

#include <QFileDialog>
#include <QVBoxLayout>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    introduction = 470,
    own_folder = 471,
    browse = 473,
    shortcut = 474,
    browse_title = 476,
};
} // namespace text_id

} // namespace

CWizardFinishDlg::CWizardFinishDlg(program& owner, QWidget* parent)
    : wizard_page(parent), program_(owner),
      is_own_folder_(with_id(new QCheckBox(LoadLocaleString(text_id::own_folder)), 1004)),
      folder_(with_id(new QLineEdit, 1001)),
      browse_(with_id(new QPushButton(LoadLocaleString(text_id::browse)), 1000)),
      has_shortcut_(with_id(new QCheckBox(LoadLocaleString(text_id::shortcut)), 1003)),
      is_in_side_bar_(with_id(new QCheckBox(LoadLocaleString(shared_text::side_bar)), 1069)),
      status_(with_id(new status_line, 1028)) {
    auto* const banner = with_id(new COptionBanner, 1018);
    banner->SetImage("after_login.png", 500, 160);
    auto* const introduction = new QLabel(LoadLocaleString(text_id::introduction));
    introduction->setWordWrap(true);
    folder_->setText(proposed_sync_folder());
    keep_readable(*folder_);
    has_shortcut_->setChecked(true);
    is_in_side_bar_->setChecked(true);
    for (QWidget* const control : {static_cast<QWidget*>(folder_), static_cast<QWidget*>(browse_)}) {
        control->setEnabled(false);
        connect(is_own_folder_, &QCheckBox::toggled, control, &QWidget::setEnabled);
    }
    connect(browse_, &QPushButton::clicked, this, &CWizardFinishDlg::browse);
    connect(folder_, &QLineEdit::textChanged, status_, &QLabel::clear); // it was about another folder

    auto* const folder_line = new QHBoxLayout;
    folder_line->addWidget(make_label(shared_text::sync_folder, folder_));
    folder_line->addWidget(folder_);
    folder_line->addWidget(browse_);
    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addWidget(introduction);
    layout->addWidget(is_own_folder_);
    layout->addLayout(folder_line);
    layout->addWidget(has_shortcut_);
    layout->addWidget(is_in_side_bar_);
    layout->addWidget(status_);
    layout->addStretch();
}

// The syncing is always given a folder of its own in the one that the user chooses.
void CWizardFinishDlg::browse() {
    auto* const dialog = new QFileDialog(this, LoadLocaleString(text_id::browse_title));
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setFileMode(QFileDialog::Directory);
    dialog->setOption(QFileDialog::ShowDirsOnly);
    const std::string current = from_typed_path(to_utf8(folder_->text())).value_or("");
    dialog->setDirectory(
        shown_path(plugin_support::is_directory(current) ? current : GetMostFreeFixedDrive()));
    connect(dialog, &QFileDialog::fileSelected, this, [this](QString chosen) {
        while (chosen.endsWith('/')) chosen.chop(1);
        folder_->setText(new_sync_folder_in(chosen));
    });
    connect(dialog, &QFileDialog::finished, this,
            [this] { program_.statistics.count.chosen_folder = to_utf8(folder_->text()); });
    dialog->open();
}

void CWizardFinishDlg::OnFinish() {
    const auto folder = from_typed_path(to_utf8(folder_->text()));
    folder ? check(*folder, /*may_hold_files=*/false) : show_fault(folder_fault::invalid_path);
}

void CWizardFinishDlg::check(const std::string& folder, bool may_hold_files) {
    const folder_fault fault = prepare_sync_folder(folder);
    if (fault != folder_fault::none && fault != folder_fault::not_empty) return show_fault(fault);
    status_->clear();
    if (fault == folder_fault::none || may_hold_files) return set_up(folder);
    ask(*this, FormatLocaleString(static_cast<std::uint32_t>(fault), {shown_path(folder)}),
        [this, folder] { check(folder, /*may_hold_files=*/true); });
}

void CWizardFinishDlg::show_fault(folder_fault fault) {
    status_->show_error(static_cast<std::uint32_t>(fault), {proposed_sync_folder()});
}

void CWizardFinishDlg::set_up(const std::string& folder) {
    if (!start_engine(folder)) return status_->show_error(shared_text::failed);
    program_.IsChoosingFolder = false;
    program_.CurrentSyncFolder = folder;
    WriteFolderDesktopIni(folder);
    if (has_shortcut_->isChecked()) CreateShortcut(folder);
    CreateSendToShortcut(folder);
    if (is_in_side_bar_->isChecked())
        shell::RegisterVirtualDisk(to_utf8(LoadLocaleString(shared_text::folder_name)), folder);
    ReplacePackageStart();
    program_.profile.SetUserAccount(program_.CurrentAccount);
    program_.profile.SetUserSyncDir(folder);
    program_.profile.SetUserFlag("Y");
    platform::post_window_message(program_.observer->MainWindowHandle, {.number = guide_is_due});
    Q_EMIT done();
}

// Starts the syncing only if the engine has taken the folder, and remembers nothing of another one. Otherwise
// what is missing in the new folder would be deleted on every computer.
bool CWizardFinishDlg::start_engine(const std::string& folder) {
    IHalvesta2* const engine = program_.service.GetSyncEngine();
    return engine && engine->SetSyncFolder(platform::unique_bstr(platform::to_utf16(folder)).get()) == S_OK &&
           engine->ResetSyncData() == S_OK && GetStoredSyncFolder(engine) == folder &&
           engine->Start() == S_OK;
}

} // namespace client

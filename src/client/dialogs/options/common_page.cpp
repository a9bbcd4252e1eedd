#include "client/dialogs/options/common_page.h"

#include "client/account/data_files.h"
#include "client/dialogs/common/dialog_tools.h"
#include "client/images/skin_static.h"
#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "shell/common/virtual_disk.h"

#include <QGroupBox>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    not_logged_in = 211,
    sign_out_question = 214,
    logged_in = 226,
    logging_in = 321,
    account = 491,
    not_connected = 492,
    sign_out = 493,
    computer = 494,
    auto_start = 495,
    notices = 496,
};
} // namespace text_id

QString describe_login(sync_result last_result, const QString& account) {
    if (account.isEmpty()) return LoadLocaleString(text_id::not_logged_in);
    const std::uint32_t text = last_result == sync_result::logged_in    ? text_id::logged_in
                               : last_result == sync_result::logging_in ? text_id::logging_in
                                                                        : text_id::not_connected;
    return FormatLocaleString(text, {account});
}

} // namespace

CCommonDlg::CCommonDlg(program& owner)
    : program_(owner), auto_start_(with_id(new QCheckBox(LoadLocaleString(text_id::auto_start)), 1009)),
      notices_(with_id(new QCheckBox(LoadLocaleString(text_id::notices)), 1008)),
      side_bar_(with_id(new QCheckBox(LoadLocaleString(shared_text::side_bar)), 1069)) {
    auto_start_->setChecked(IsAutoStart());
    notices_->setChecked(owner.settings.EnableTaskbarTips);
    side_bar_->setChecked(shell::IsVirtualDiskRegistered());
    side_bar_->setEnabled(!owner.CurrentSyncFolder.empty());
    for (const QCheckBox* const box : {auto_start_, notices_, side_bar_})
        connect(box, &QCheckBox::clicked, this, &CCommonDlg::on_change);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(make_account());
    layout->addWidget(make_computer());
    layout->addStretch();
}

QWidget* CCommonDlg::make_account() {
    const QString account = to_qstring(GetStoredAccountName(program_.service.GetSyncEngine()));
    const sync_result last_result{program_.observer->LastSyncResult.get().code};
    auto* const status = with_id(new CSkinXStatic, 1006);
    status->setText(describe_login(last_result, account));
    status->setWordWrap(true);
    auto* const sign_out = with_id(new QPushButton(LoadLocaleString(text_id::sign_out)), 1007);
    sign_out->setEnabled(!account.isEmpty());
    connect(sign_out, &QPushButton::clicked, this,
            [this] { ask(*window(), LoadLocaleString(text_id::sign_out_question), [this] { SignOut(); }); });

    auto* const group = new QGroupBox(LoadLocaleString(text_id::account));
    auto* const layout = new QHBoxLayout(group);
    layout->addWidget(status, 1);
    layout->addWidget(sign_out);
    return group;
}

QWidget* CCommonDlg::make_computer() {
    const std::string& path = program_.CurrentSyncFolder;
    auto* const folder =
        with_id(new QLineEdit(path.empty() ? proposed_sync_folder() : shown_path(path)), 1010);
    folder->setToolTip(folder->text());
    folder->setEnabled(false);
    keep_readable(*folder);

    auto* const group = new QGroupBox(LoadLocaleString(text_id::computer));
    auto* const layout = new QVBoxLayout(group);
    auto* const folder_line = new QHBoxLayout;
    folder_line->addWidget(make_label(shared_text::sync_folder, folder));
    folder_line->addWidget(folder);
    layout->addLayout(folder_line);
    for (QCheckBox* const box : {auto_start_, notices_, side_bar_}) layout->addWidget(box);
    return group;
}

void CCommonDlg::apply_values() {
    CAppsetting& settings = program_.settings;
    settings.EnableTaskbarTips = notices_->isChecked();
    settings.AutoStart = auto_start_->isChecked();
    program_.observer->EnableTaskbarTips = settings.EnableTaskbarTips;
    program_.statistics.count.taskbar_tips_kept = settings.EnableTaskbarTips;
    program_.statistics.count.auto_start_kept = settings.AutoStart;
    if (side_bar_->isEnabled()) {
        settings.EnableVirtualDisk = side_bar_->isChecked();
        settings.EnableVirtualDisk
            ? shell::RegisterVirtualDisk(to_utf8(LoadLocaleString(shared_text::folder_name)),
                                         program_.CurrentSyncFolder)
            : shell::UnregisterVirtualDisk();
    }
    settings.Save();
    settings.ApplyAutoStart();
}

void CCommonDlg::SignOut() {
    const bool is_forgotten = forget_login(*window(), program_);
    program_.profile.SetUserAccount("");
    RemoveFolderIcon(program_.CurrentSyncFolder);
    if (!is_forgotten) return;
    shell::UnregisterVirtualDisk();
    restart_program_now(program_);
    window()->close();
}

} // namespace client

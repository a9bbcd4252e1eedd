#pragma once

#include "client/dialogs/common/status_line.h"
#include "client/dialogs/wizard/wizard_page.h"
#include "client/machine/folder_checks.h"
#include "client/program.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QPushButton>

namespace client {

// The page on which the user chooses the sync folder. Its end starts the syncing.
class CWizardFinishDlg : public wizard_page {
    Q_OBJECT

public:
    explicit CWizardFinishDlg(program& owner, QWidget* parent = nullptr);

    void OnNext() override { OnFinish(); }
    void OnFinish();

private:
    void browse();
    void check(const std::string& folder, bool may_hold_files);
    void show_fault(folder_fault fault);
    void set_up(const std::string& folder);
    bool start_engine(const std::string& folder);

    program& program_;
    QCheckBox* const is_own_folder_;
    QLineEdit* const folder_; // a Linux path
    QPushButton* const browse_;
    QCheckBox* const has_shortcut_;
    QCheckBox* const is_in_side_bar_;
    status_line* const status_;
};

} // namespace client

#pragma once

#include "client/dialogs/common/status_line.h"
#include "client/dialogs/wizard/wizard_page.h"
#include "client/program.h"

#include <QButtonGroup>

namespace client {

// The page for an account that has a sync folder on this computer already: the user goes on with that, or
// chooses another.
class CWizardSetConfigDlg : public wizard_page {
    Q_OBJECT

public:
    explicit CWizardSetConfigDlg(program& owner, QWidget* parent = nullptr);

    void OnShow() override;
    void OnNext() override;

protected:
    bool event(QEvent* event) override;

private:
    enum choice : int { set_up_anew = 0, merge = 1, continue_as_before = 2 };

    // Lets the user go on with the folder only while there is one, since the engine would wait for it for
    // ever, and only if it may be synced.
    void look_for_folder();
    bool forget_sync_data();
    void go_on_with_folder();

    program& program_;
    CSkinXStatic* const account_;
    CSkinXStatic* const folder_;
    QButtonGroup* const choices_;
    QWidgetList ways_on_; // the choices that keep the folder
    status_line* const status_;
};

} // namespace client

#pragma once

#include "client/dialogs/wizard/wizard_page.h"
#include "client/program.h"

#include <QRadioButton>

namespace client {

// The page on which the user chooses between registering and logging in.
class CWizardPermitDlg : public wizard_page {
    Q_OBJECT

public:
    explicit CWizardPermitDlg(program& owner, QWidget* parent = nullptr);

    void OnShow() override;
    void OnNext() override;

private:
    program& program_;
    QRadioButton *const registers_, *const logs_in_;
};

} // namespace client

#pragma once

#include "client/dialogs/wizard/wizard_page.h"
#include "client/program.h"

#include <QCheckBox>

namespace client {

// The last page for an account that goes on with its old sync folder, which it offers to open.
class CWizardFinishDlgEx : public wizard_page {
    Q_OBJECT

public:
    explicit CWizardFinishDlgEx(program& owner, QWidget* parent = nullptr);

    void OnShow() override;
    void OnNext() override { OnFinish(); }
    void OnFinish();

private:
    program& program_;
    QCheckBox* const opens_folder_;
};

} // namespace client

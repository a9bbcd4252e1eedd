#pragma once

#include "client/dialogs/wizard/wizard_page.h"
#include "client/program.h"

namespace client {

// The page that says what Norvek is for.
class CPackIntroduceDlg : public wizard_page {
    Q_OBJECT

public:
    explicit CPackIntroduceDlg(program& owner, QWidget* parent = nullptr);

    void OnNext() override;

private:
    program& program_;
};

} // namespace client

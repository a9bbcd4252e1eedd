#pragma once

#include "client/dialogs/options/option_page.h"
#include "client/program.h"

#include <QCheckBox>

namespace client {

// The page with the account, the sync folder, and Norvek's place on the desktop.
class CCommonDlg : public option_page {
    Q_OBJECT

public:
    explicit CCommonDlg(program& owner);

private:
    QWidget* make_account();
    QWidget* make_computer();
    void apply_values() override;
    // Forgets the log-in, and starts the program again for another one. The sync folder stays as it is.
    void SignOut();

    program& program_;
    QCheckBox* const auto_start_;
    QCheckBox* const notices_;
    QCheckBox* const side_bar_;
};

} // namespace client

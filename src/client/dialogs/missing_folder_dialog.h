#pragma once

#include "client/program.h"

#include <QDialog>

namespace client {

// Says that the sync folder does not exist. Both answers end the program: to find the folder back when it
// starts again, or to log in anew and choose another one.
class CUserDirMissDlg : public QDialog {
    Q_OBJECT

public:
    explicit CUserDirMissDlg(program& owner);

    void reject() override;

private:
    void log_in_again();

    program& program_;
};

} // namespace client

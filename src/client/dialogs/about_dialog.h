#pragma once

#include <QDialog>

namespace client {

// Says what Norvek is, and its version.
class CAboutDlg : public QDialog {
    Q_OBJECT

public:
    CAboutDlg();
};

} // namespace client

#pragma once

#include "client/program.h"

#include <QDialog>
#include <QPushButton>
#include <array>

namespace client {

class option_page;

// The options, on two pages.
class COptionDlg : public QDialog {
    Q_OBJECT

public:
    explicit COptionDlg(program& owner);

private:
    void apply_pages();

    const std::array<option_page*, 2> pages_;
    QPushButton* apply_ = nullptr;
};

} // namespace client

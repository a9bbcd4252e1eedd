#pragma once

#include "client/dialogs/wizard/wizard_page.h"
#include "client/program.h"
#include "client/text/locale.h"

#include <QDialog>
#include <QPushButton>
#include <QStackedWidget>
#include <vector>

namespace client {

// How the frame looks around a page, and what its buttons do there.
struct wizard_step {
    wizard_page* page;
    int pages_back = 0;   // that the Back button goes; without any it is hidden
    bool is_last = false; // has the button Finish in place of Next
    std::uint32_t next_text = shared_text::next, cancel_text = shared_text::cancel;
    std::uint32_t quit_question = 304;
};

// A window with pages of which one is shown, and the buttons that lead through them. To leave it early is to
// quit the program. When it is destroyed it reports the steps that were taken in wizards.
class wizard_frame : public QDialog {
    Q_OBJECT

public:
    ~wizard_frame() override;

    // Handles Cancel, Esc and the close box: asks whether to quit.
    void reject() override;

protected:
    wizard_frame(program& owner, std::vector<wizard_step> steps);

private:
    bool eventFilter(QObject* button, QEvent* event) override;
    void show_page(int index);
    void set_waiting(bool waits);

    program& program_;
    const std::vector<wizard_step> steps_;
    QStackedWidget* const pages_;
    QPushButton *const back_, *const next_, *const finish_, *const cancel_;
};

} // namespace client

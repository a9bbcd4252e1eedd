#pragma once

#include <QWidget>

namespace client {

// One page of a wizard. The frame around it has the buttons.
class wizard_page : public QWidget {
    Q_OBJECT

public:
    using QWidget::QWidget;

    virtual void OnShow() {}
    // Handles the button that leads on, and Enter. The page reports by a signal when it is done with that, at
    // once or later; until then it stays.
    virtual void OnNext() = 0;

Q_SIGNALS:
    void waits(bool is_waiting); // for an answer: the frame disables its buttons meanwhile
    void go_on(int pages = 1);   // shows a later page
    void has_no_folder();        // shows the page on which the user chooses the sync folder
    void done();                 // ends the wizard
};

} // namespace client

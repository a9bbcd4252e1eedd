#include "client/dialogs/wizard/wizard_frame.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/wizard/finish_page.h"
#include "client/text/locale.h"

#include <QKeyEvent>

namespace client {

wizard_frame::wizard_frame(program& owner, std::vector<wizard_step> steps)
    : program_(owner), steps_(std::move(steps)), pages_(with_id(new QStackedWidget, 1076)),
      back_(with_id(new QPushButton(LoadLocaleString(shared_text::back)), 1072)),
      next_(with_id(new QPushButton, 1073)),
      finish_(with_id(new QPushButton(LoadLocaleString(shared_text::finish)), 1074)),
      cancel_(with_id(new QPushButton, 1075)) {
    auto* const buttons = new QHBoxLayout;
    buttons->addStretch();
    for (QPushButton* const button : {back_, next_, finish_, cancel_}) buttons->addWidget(button);
    QVBoxLayout* const layout = make_window_layout(*this);
    layout->addWidget(pages_);
    layout->addLayout(buttons);

    connect(back_, &QPushButton::clicked, this,
            [this] { show_page(pages_->currentIndex() - steps_[pages_->currentIndex()].pages_back); });
    for (QPushButton* const button : {next_, finish_})
        connect(button, &QPushButton::clicked, this,
                [this] { steps_[pages_->currentIndex()].page->OnNext(); });
    connect(cancel_, &QPushButton::clicked, this, &wizard_frame::reject);

    for (const wizard_step& step : steps_) {
        step.page->layout()->setContentsMargins({}); // so that it is in line with the buttons
        pages_->addWidget(step.page);
        connect(step.page, &wizard_page::waits, this, &wizard_frame::set_waiting);
        connect(step.page, &wizard_page::go_on, this,
                [this](int pages) { show_page(pages_->currentIndex() + pages); });
        connect(step.page, &wizard_page::has_no_folder, this,
                [this] { show_page(pages_->indexOf(findChild<CWizardFinishDlg*>())); });
        connect(step.page, &wizard_page::done, this, &QDialog::accept);
    }
    for (auto* const button : pages_->findChildren<QAbstractButton*>())
        if (!qobject_cast<QPushButton*>(button)) button->installEventFilter(this);
    show_page(0);
}

wizard_frame::~wizard_frame() {
    program_.statistics.ReportWizard();
}

void wizard_frame::reject() {
    ask(*this, LoadLocaleString(steps_[pages_->currentIndex()].quit_question), [this] {
        QDialog::reject();
        end_program_now(program_);
    });
}

void wizard_frame::show_page(int index) {
    const wizard_step& step = steps_[index];
    back_->setVisible(step.pages_back > 0);
    next_->setVisible(!step.is_last);
    finish_->setVisible(step.is_last);
    next_->setText(LoadLocaleString(step.next_text));
    cancel_->setText(LoadLocaleString(step.cancel_text));

    QPushButton* const leads_on = step.is_last ? finish_ : next_;
    leads_on->setDefault(true); // Enter presses it
    leads_on->setFocus();       // unless the page has something to fill in
    pages_->setCurrentIndex(index);
    step.page->OnShow();
}

// Some desktops let Enter press every button that has the focus, radio buttons and check boxes too.
bool wizard_frame::eventFilter(QObject* button, QEvent* event) {
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    if (key != Qt::Key_Return && key != Qt::Key_Enter) return QDialog::eventFilter(button, event);
    event->ignore(); // so that Qt offers it to the window
    return true;
}

void wizard_frame::set_waiting(bool waits) {
    for (QPushButton* const button : {back_, next_, cancel_}) button->setEnabled(!waits);
}

} // namespace client

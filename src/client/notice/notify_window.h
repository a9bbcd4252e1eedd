// Notices as popups that slide out of the task bar.
#pragma once

#include "client/notice/notice.h"
#include "client/notice/notice_page.h"

#include <QTimer>

namespace client {

// The popup stays on the primary screen's work area, never takes the focus and has no task bar button. It
// does not leave while the mouse is on it.
class CTaskbarNotifyWnd : public QWidget, public notice {
    Q_OBJECT

public:
    // The popup slides in when it has texts, stays for some milliseconds or until_closed, and slides out.
    explicit CTaskbarNotifyWnd(int stay_time);

    void SetTexts(const QString& title, const QString& body) override;
    void Hide() override;

private:
    enum class phase { idle, sliding_in, shown, sliding_out };

    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;

    void on_timer();
    void start_slide(phase direction);
    void stay(); // starts the stay time, unless the mouse holds the popup
    void place();

    notice_page page_;
    QTimer timer_; // of the current phase
    phase phase_ = phase::idle;
    int steps_ = 0; // how far it has slid
    const int stay_time_;
    bool under_mouse_ = false;
};

} // namespace client

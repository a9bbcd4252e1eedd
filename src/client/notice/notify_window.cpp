/*
 * Shows a notice_page in a window of its own, which a timer takes through the phases idle, sliding
 * in, shown and sliding out. SetTexts() starts the first slide, on_timer() counts steps_ up or
 * down, and place() turns that count into a position. The path is computed anew at each use, so a
 * changed screen or page size takes effect even in mid-slide. A click, the close button, a close
 * event and the end of the last slide all lead to Hide(), after which the popup deletes itself.
 */
#include "client/notice/notify_window.h"

#include "client/images/images.h"
#include "client/notice/slide_path.h"
#include "platform/threads/clock.h"

#include <QGuiApplication>
#include <QScreen>

namespace client {
namespace {

slide_path path_of(const QSize& popup) {
    const QScreen& screen = *QGuiApplication::primaryScreen();
    return {screen.geometry(), screen.availableGeometry(), popup};
}

} // namespace

// A tool tip window is placed by the program, not by the window manager.
CTaskbarNotifyWnd::CTaskbarNotifyWnd(int stay_time)
    : QWidget(nullptr, Qt::ToolTip | Qt::FramelessWindowHint | Qt::WindowDoesNotAcceptFocus),
      page_(LoadImageFromFileOrResource("taskbar_notify.png"), this), stay_time_(stay_time) {
    setAttribute(Qt::WA_ShowWithoutActivating);
    setAttribute(Qt::WA_X11NetWmWindowTypeNotification);

    connect(&timer_, &QTimer::timeout, this, &CTaskbarNotifyWnd::on_timer);
    connect(&page_, &notice_page::close_clicked, this, &CTaskbarNotifyWnd::Hide);
    connect(&page_, &notice_page::clicked, this, [this] {
        if (clicked) clicked();
        Hide();
    });
    // A notice may stay for days, while screens and panels come and go.
    const auto follow = [this] {
        if (isVisible()) place();
    };
    connect(qGuiApp, &QGuiApplication::primaryScreenChanged, this, follow);
    for (const QScreen* const screen : QGuiApplication::screens())
        connect(screen, &QScreen::availableGeometryChanged, this, follow);
}

void CTaskbarNotifyWnd::SetTexts(const QString& title, const QString& body) {
    setWindowTitle(title);
    // The page needs its texts first: both place() and the time of a step depend on its size.
    page_.SetTexts(title, body, QGuiApplication::primaryScreen()->availableSize().height());
    if (isVisible()) place();
    if (phase_ == phase::idle) start_slide(phase::sliding_in);
}

void CTaskbarNotifyWnd::Hide() {
    timer_.stop();
    hide();
    // The end is reported at once, but the object lives on until control is back in the event
    // loop, since a signal of its own page may have led here.
    report_end();
    deleteLater();
}

void CTaskbarNotifyWnd::closeEvent(QCloseEvent*) {
    Hide();
}

void CTaskbarNotifyWnd::start_slide(phase direction) {
    constexpr int slide_time = 100;
    phase_ = direction;
    // The timer repeats, one step each time. A page 87 high at a bottom task bar takes 3 steps of
    // 33 ms.
    timer_.start(platform::real_time(path_of(page_.size()).step_time(slide_time)));
}

void CTaskbarNotifyWnd::on_timer() {
    switch (phase_) {
    case phase::idle: break;
    case phase::sliding_in:
        ++steps_;
        place();
        if (steps_ >= path_of(page_.size()).steps()) stay();
        break;
    case phase::shown: start_slide(phase::sliding_out); break;
    case phase::sliding_out:
        --steps_;
        // After 0 steps nothing of the popup is inside the work area, so there is nothing left to
        // place.
        steps_ > 0 ? place() : Hide();
        break;
    }
}

void CTaskbarNotifyWnd::stay() {
    phase_ = phase::shown;
    // Ends the repeating timer of the slide. When the mouse leaves later, the stay time starts
    // again in full.
    timer_.stop();
    if (stay_time_ != until_closed && !under_mouse_) timer_.start(platform::real_time(stay_time_));
}

void CTaskbarNotifyWnd::enterEvent(QEnterEvent*) {
    under_mouse_ = true;
    if (phase_ == phase::shown) timer_.stop();
}

void CTaskbarNotifyWnd::leaveEvent(QEvent*) {
    under_mouse_ = false;
    if (phase_ == phase::shown) stay();
}

void CTaskbarNotifyWnd::place() {
    const slide_path path = path_of(page_.size());
    if (phase_ == phase::shown) steps_ = path.steps(); // its size or the task bar may have changed
    const QRect whole = path.at(steps_);
    const QRect seen = whole & QGuiApplication::primaryScreen()->availableGeometry();
    // The window covers just the visible part, and the page is shifted inside it. With a task bar
    // 40 high at the top, the first step puts a page 87 high at y -18, so it lies at -58 in the
    // window and shows its last 29 rows.
    page_.move(whole.topLeft() - seen.topLeft());
    setGeometry(seen);
    show();
    raise();
}

} // namespace client

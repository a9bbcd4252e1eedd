#include "companions/screensaver/main_dlg.h"

#include <QGuiApplication>
#include <QIcon>
#include <QKeyEvent>
#include <QPainter>
#include <QScreen>
#include <utility>

namespace glimsave {

CMainDlg::CMainDlg(std::unique_ptr<movie_control> control, const QString& movie)
    : QDialog(nullptr, Qt::Window | Qt::FramelessWindowHint), control_(control.release()) {
    setWindowIcon(QIcon(movie)); // its first frame
    setWindowState(Qt::WindowFullScreen);
    setGeometry(QGuiApplication::primaryScreen()->geometry());

    control_->setParent(this);
    control_->set_menu(false);
    control_->set_scale_mode(scale_mode::exact_fit);
    control_->set_movie(movie);
    control_->flash_call = [this](std::string_view request) { handle_call(request); };
}

void CMainDlg::done(int code) {
    // The window also loses activation when it is hidden.
    if (!std::exchange(closed_, true)) QDialog::done(code);
}

void CMainDlg::handle_call(std::string_view request) {
    if (closed_) return;
    for (const std::string reason : {"close", "help", "detail", "other"}) {
        if (request.find("<string>" + reason + "</string>") == request.npos) continue;
        close_reason_ = reason;
        break;
    }
    done(closed_by_movie);
}

bool CMainDlg::event(QEvent* event) {
    switch (event->type()) {
    case QEvent::KeyPress: {
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (key == Qt::Key_Return || key == Qt::Key_Enter)
            accept(); // as in any dialog
        else
            reject();
        return true;
    }
    case QEvent::KeyRelease:
    case QEvent::WindowDeactivate: reject(); return true;
    default: return QDialog::event(event);
    }
}

void CMainDlg::resizeEvent(QResizeEvent*) {
    control_->setGeometry(rect());
}

void CMainDlg::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), Qt::black);
}

} // namespace glimsave

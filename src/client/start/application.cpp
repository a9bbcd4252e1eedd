#include "client/start/application.h"

#include "client/images/images.h"
#include "client/program.h"
#include "platform/debug_text.h"
#include "platform/threads/clock.h"
#include "platform/threads/wait.h"
#include "shell/common/locale.h"

#include <QSessionManager>
#include <QTimer>
#include <clocale>
#include <iostream>

namespace client {
namespace {

void on_message_while_starting(QtMsgType type, const QMessageLogContext&, const QString& text) {
    platform::write_debug_text(text.toStdString());
    if (type != QtFatalMsg) return;
    std::cerr << "Norvek cannot start: there is no display that it can open." << std::endl;
    std::_Exit(cannot_start);
}

// Qt aborts without a display. Returns its argument.
int& report_missing_display(int& argument_count) {
    qInstallMessageHandler(on_message_while_starting);
    return argument_count;
}

} // namespace

application::application(int& argument_count, char** arguments, platform::handle quit_request)
    : QApplication(report_missing_display(argument_count), arguments),
      signals_(platform::wait_descriptor(quit_request), QSocketNotifier::Read) {
    qInstallMessageHandler(nullptr);
    std::setlocale(LC_NUMERIC, "C"); // Qt sets the user's, but the engine's files have decimal points
    setApplicationName("Norvek");
    setDesktopFileName("norvek");
    setWindowIcon(load_icon("norvek"));
    setQuitOnLastWindowClosed(false);
    shell::load_qt_texts(qt_texts_);

    connect(&signals_, &QSocketNotifier::activated, this, [this] {
        signals_.setEnabled(false); // the handle stays signalled
        Q_EMIT quit_requested();
    });
    // The desktop's own list says whether Norvek starts at log-in, and a restored session must not add
    // another start.
    const auto leave_session = [](QSessionManager& session) {
        session.setRestartHint(QSessionManager::RestartNever);
    };
    connect(this, &QGuiApplication::commitDataRequest, this, leave_session, Qt::DirectConnection);
    connect(this, &QGuiApplication::saveStateRequest, this, leave_session, Qt::DirectConnection);
}

bool application::wait(std::uint32_t milliseconds) {
    QTimer timer;
    connect(&timer, &QTimer::timeout, [] { QCoreApplication::exit(1); });
    connect(this, &application::quit_requested, &timer, [] { QCoreApplication::exit(0); });
    timer.start(platform::real_time(milliseconds));
    return exec() == 1;
}

// The session manager ends the program by this event, once all programs have agreed to the log-off. Qt would
// first ask every window, and any could refuse.
bool application::event(QEvent* event) {
    if (event->type() != QEvent::Quit) return QApplication::event(event);
    Q_EMIT quit_requested();
    return true;
}

} // namespace client

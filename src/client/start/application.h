#pragma once

#include "client/start/message_pump.h"
#include "platform/handle.h"

#include <QApplication>
#include <QTranslator>

namespace client {

// Qt's application, for a program that lives in the tray and runs until it is told to quit.
class application : public QApplication {
    Q_OBJECT

public:
    // Ends the process with one line and `cannot_start` if there is no display that Qt can open.
    // `quit_request` is signalled when a signal asks the program to quit.
    application(int& argument_count, char** arguments, platform::handle quit_request);

    // Runs the event loop for a time. Returns false as soon as the program is asked to quit.
    bool wait(std::uint32_t milliseconds);

Q_SIGNALS:
    void quit_requested(); // by a signal, or because the user logs off

protected:
    bool event(QEvent* event) override;

private:
    message_pump messages_;
    QSocketNotifier signals_;
    QTranslator qt_texts_;
};

} // namespace client

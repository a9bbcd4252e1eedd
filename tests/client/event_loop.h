#pragma once

#include <QDeadlineTimer>
#include <QEventLoop>
#include <QTimer>
#include <functional>

// Runs Qt's event loop until the condition holds. Returns false if that takes much too long.
inline bool run_until(const std::function<bool()>& condition) {
    const QDeadlineTimer deadline(20'000);
    QEventLoop loop;
    QTimer look;
    QObject::connect(&look, &QTimer::timeout, [&] {
        if (condition() || deadline.hasExpired()) loop.quit();
    });
    look.start(1);
    loop.exec();
    return condition();
}

// Runs Qt's event loop for a while, in which something must not happen.
inline void run_for(int milliseconds) {
    QEventLoop loop;
    QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
    loop.exec();
}

#pragma once

#include "client/program.h"

#include <QTimer>

namespace client {

// Logs in with the stored account: at the start, and again after a failure that may pass.
class automatic_login {
public:
    explicit automatic_login(program& owner);

    // Requests the log-in. Its result, or what prevents it, arrives as a message to the main window. Returns
    // false if there is no engine.
    bool AutoLogin();

    void stop(); // the next try
    // Arranges the next try: the first two failures at once, and any other after 30 s.
    void on_failure();
    // Arranges the next try when a program that was logged in has lost its session.
    void on_session_lost() { session_timer_.start(); }

private:
    program& program_;
    int LoginRetryCount = 2;
    QTimer retry_timer_, session_timer_;
};

} // namespace client

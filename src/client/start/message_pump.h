#pragma once

#include <QSocketNotifier>

namespace client {

// Dispatches the GUI thread's messages from Qt's event loop, and so also while a dialog or a menu runs a loop
// of its own.
class message_pump {
public:
    message_pump();

private:
    QSocketNotifier queue_;
};

} // namespace client

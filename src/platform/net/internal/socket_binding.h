// The event that a socket reports to. For this layer's own sources only.
#pragma once

#include "platform/net/socket.h"

namespace platform {

// Tells each activity once: those that are awaited are watched for, and one that has happened is awaited
// again only after the call that answers it. The socket's lock is held around every call.
class socket_binding {
public:
    // These return 0, or an errno when the system cannot watch one more socket.
    int bind(int descriptor, handle socket, handle event, unsigned wanted, unsigned possible);
    int await(int descriptor, handle socket, unsigned activities);

    // For the watcher, which saw something, maybe some time ago: finds out what has happened, sets the event
    // and returns the activities.
    unsigned probe(int descriptor, handle socket);
    activity_report report();
    void dissolve(int descriptor);

    // An earlier connect does not count any more.
    void forget_connect();

private:
    int watch(int descriptor, handle socket);

    handle event_ = handle::none;
    unsigned wanted_ = 0;   // what the event is bound to
    unsigned awaited_ = 0;  // those of them that are to be told when they happen next
    unsigned happened_ = 0; // since the last report
    std::uint32_t error_ = 0;
    bool watched_ = false;
};

} // namespace platform

// The binding of a socket's activities to an event. Private to the platform layer.
#pragma once

#include "platform/net/socket.h"

namespace platform {

// Signals each activity once: after it has occurred, only the matching socket call re-arms it. The socket's
// lock must be held around every call.
class socket_binding {
public:
    // Both return 0, or an errno if the socket cannot be watched. `possible` are the activities that the
    // socket's state allows so far; await arms the others once it does.
    int bind(int descriptor, handle socket, handle event, unsigned wanted, unsigned possible);
    int await(int descriptor, handle socket, unsigned activities);

    // Polls the socket after a notification, which may be stale. Sets the event if an awaited activity has
    // occurred, and returns those activities.
    unsigned probe(int descriptor, handle socket);
    activity_report report();
    void unbind(int descriptor);

    // Discards the state of an earlier connect.
    void forget_connect();

private:
    int watch(int descriptor, handle socket);

    handle event_ = handle::none;
    unsigned wanted_ = 0;   // the activities that the event is bound to
    unsigned awaited_ = 0;  // those of them that are armed
    unsigned happened_ = 0; // occurred since the last report
    std::uint32_t error_ = 0;
    bool watched_ = false;
};

} // namespace platform

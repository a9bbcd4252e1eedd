#include "client/start/message_pump.h"

#include "platform/threads/message_queue.h"

#include <chrono>

namespace client {
namespace {

// Dispatches for a few milliseconds at most. What is left keeps the descriptor readable, so Qt calls again
// after its own events, and the windows respond however many messages the engine posts.
void dispatch_some() {
    using clock = std::chrono::steady_clock;
    const auto end = clock::now() + std::chrono::milliseconds(4);
    while (platform::dispatch_message() && clock::now() < end) {
    }
}

} // namespace

message_pump::message_pump()
    : queue_(platform::wait_descriptor(platform::current_message_queue()), QSocketNotifier::Read) {
    QObject::connect(&queue_, &QSocketNotifier::activated, &queue_, dispatch_some);
}

} // namespace client

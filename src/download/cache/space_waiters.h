#pragma once

#include "interfaces/data_output_events.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

#include <deque>

namespace brundle {

// The writers that wait for room in the cache, in the order in which they came. Each is called once for each
// time it was added, and never after it was removed, whatever the others do when they are called.
class space_waiters : private plugin_support::asyn_message_handler {
public:
    void add(IDataOutputEvents* waiter);
    void remove(IDataOutputEvents* waiter);

    void notify();
    // Notifies from a callback of its own, for callers that cannot be re-entered.
    void notify_later();

private:
    void on_message(std::uint32_t, std::intptr_t, std::intptr_t) override { notify(); }
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}

    std::deque<IDataOutputEvents*> waiting_;
    std::deque<IDataOutputEvents*> woken_; // taken by a notify that has not reached them yet
};

} // namespace brundle

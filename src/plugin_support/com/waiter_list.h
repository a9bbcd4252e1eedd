#pragma once

#include "interfaces/cache/data_output_events.h"

#include <deque>

namespace plugin_support {

// The writers that wait for room, in the order in which they came. They are not referenced. A waiter is
// listed at most once and leaves the list just before it is called, so its callback may add or remove any
// waiter, itself too, and may cause another notify.
class waiter_list {
public:
    void add(IDataOutputEvents* waiter);
    void remove(IDataOutputEvents* waiter);
    // Returns true if no waiter is left for the next notify.
    bool empty() const { return waiting_.empty(); }

    // Calls the waiters that are listed now. Those added meanwhile wait for the next notify.
    void notify();

private:
    std::deque<IDataOutputEvents*> waiting_;
    std::deque<IDataOutputEvents*> woken_; // taken by a notify that has not reached them yet
};

} // namespace plugin_support

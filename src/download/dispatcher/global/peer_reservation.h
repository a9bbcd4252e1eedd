#pragma once

#include "download/dispatcher/last_tick_wrapper.h"
#include "download/dispatcher/task_dispatcher.h"

namespace wendle {

// Keeps the best connections to peers, over all tasks, from being closed as surplus.
class peer_reservation {
public:
    // Reads the settings.
    peer_reservation();

    // Chooses the reserved pipes anew, if the last choice is old enough.
    void refresh(const std::vector<task_dispatcher*>& tasks);

private:
    last_tick_wrapper clock_;
    const std::size_t always_reserved_;
    const std::size_t most_reserved_; // while their average rate is good enough
};

} // namespace wendle

#pragma once

#include "download/dispatcher/task_dispatcher.h"

namespace wendle {

// How many connections to peers the tasks may open in one cycle of the global dispatcher, and how many they
// have to close, so that all of them together keep the user's limit. The pipes of servers are never counted.
class peer_budget {
public:
    // Neither limits nor closes anything.
    peer_budget() = default;
    // Shares out what is left of the limit, or what exceeds it.
    peer_budget(const std::vector<task_dispatcher*>& tasks, std::uint32_t limit);

    // Leaves the first `limit` pipes of one task's due pipes that the budget allows, and spends it on them.
    void choose_due(pipe_wrappers& due, std::size_t limit);
    // Returns which of its pipes a task has to close, the least useful first, and counts them as closed.
    pipe_wrappers choose_surplus(const task_dispatcher& task);

private:
    static constexpr std::uint32_t unlimited = ~std::uint32_t{0};

    std::uint32_t open_ = unlimited; // over all tasks
    std::uint32_t open_each_task_ = unlimited;
    std::uint32_t close_ = 0; // over all tasks
    std::uint32_t close_each_task_ = 0;
};

// Each returns the task's connected pipes to peers.
pipe_wrappers connected_peers(const task_dispatcher& task);
pipe_wrappers connected_udp_peers(const task_dispatcher& task);

} // namespace wendle

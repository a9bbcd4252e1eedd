/*
 * Computes how far the connected peers are from the limit and splits the difference among the
 * tasks. The constructor takes the counts once; choose_due and choose_surplus then spend the
 * totals task by task, so the order of the tasks decides who gets the last places.
 */
#include "download/dispatcher/global/peer_budget.h"

#include "download/dispatcher/wrappers/resource_wrapper.h"

namespace wendle {
namespace {

// Returns true if opening the pipe counts against the limit.
bool is_counted(const com_ptr<data_pipe_wrapper>& pipe) {
    return pipe->resource().is_plain_peer() && !pipe->is_tcp();
}

// Returns how much a connection is worth keeping. The least is one whose speed is not known.
std::int64_t usefulness(data_pipe_wrapper& pipe) {
    const std::int32_t peak = pipe.speed().recent_peak();
    return peak == unknown_speed ? -1 : std::int64_t{peak} * pipe.resource().use_priority();
}

std::uint32_t share(std::uint32_t amount, std::uint32_t tasks) {
    // At least 1 each, so that a small amount is not rounded away: 2 among five tasks gives 1
    // each, and the shared total stops it after two.
    return tasks == 0 ? amount : std::max(amount / tasks, 1u);
}

} // namespace

pipe_wrappers connected_peers(const task_dispatcher& task) {
    pipe_wrappers pipes = task.list_pipes();
    std::erase_if(pipes, [](const auto& pipe) {
        return pipe->state() != connect_state::connected || pipe->resource().is_server();
    });
    return pipes;
}

pipe_wrappers connected_udp_peers(const task_dispatcher& task) {
    pipe_wrappers pipes = connected_peers(task);
    std::erase_if(pipes, [](const auto& pipe) { return pipe->is_tcp(); });
    return pipes;
}

peer_budget::peer_budget(const std::vector<task_dispatcher*>& tasks, std::uint32_t limit) {
    std::uint32_t connected = 0; // over TCP too
    std::uint32_t tasks_with_due = 0;
    std::uint32_t tasks_with_connected = 0;
    for (const task_dispatcher* task : tasks) {
        connected += static_cast<std::uint32_t>(connected_peers(*task).size());
        tasks_with_connected += !connected_udp_peers(*task).empty();
        tasks_with_due += std::ranges::any_of(
            task->list_pipes(), [](const auto& pipe) { return pipe->is_due() && is_counted(pipe); });
    }
    // The inner min keeps the subtraction from wrapping. For a limit of 20 with 17 connected, 3
    // may open, or 3 / 2 = 1 for each of two tasks. With 25 connected none may open and 5 are to
    // close, 2 by each of two tasks.
    open_ = limit - std::min(connected, limit);
    open_each_task_ = share(open_, tasks_with_due);
    close_ = connected - std::min(connected, limit);
    close_each_task_ = share(close_, tasks_with_connected);
}

void peer_budget::choose_due(pipe_wrappers& due, std::size_t limit) {
    std::uint32_t quota = std::min(open_, open_each_task_);
    std::size_t chosen = 0;
    std::erase_if(due, [&](const auto& pipe) {
        if (chosen == limit) return true;
        // Pipes that are not counted pass without using the quota, but they still use up `limit`.
        if (quota != unlimited && is_counted(pipe)) {
            if (quota == 0) return true;
            --quota;
            --open_;
        }
        ++chosen;
        return false;
    });
}

pipe_wrappers peer_budget::choose_surplus(const task_dispatcher& task) {
    if (close_ == 0) return {};
    pipe_wrappers pipes = connected_udp_peers(task);
    // Ascending order puts unknown speeds, valued at -1, first in line to be closed.
    std::ranges::stable_sort(pipes, {}, [](const auto& pipe) { return usefulness(*pipe); });
    pipes.resize(std::min<std::size_t>({pipes.size(), close_each_task_, close_}));
    close_ -= pipes.size();
    return pipes;
}

} // namespace wendle

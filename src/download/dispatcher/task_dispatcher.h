#pragma once

#include "download/dispatcher/wrappers/data_pipe_wrapper.h"

namespace wendle {

// One task as the global dispatcher sees it. Speeds are in bytes per second, or unknown_speed.
//
// Running a pass or opening a pipe calls the task engine, which may destroy this task or any other before the
// call returns. Nothing else here does.
class task_dispatcher {
public:
    virtual std::size_t pipe_count() const = 0;
    virtual pipe_wrappers list_pipes() const = 0;
    // Returns the waiting pipes whose retry time has come, with their speeds and scores brought up to date.
    virtual pipe_wrappers get_due_pipes() = 0;
    // Returns the connected pipes to peers that are worth keeping, if the task counts on peers.
    virtual pipe_wrappers get_reservable_pipes() const = 0;
    // Returns the task's share in the connections, which is higher for a small file.
    virtual std::int32_t task_weight() const = 0;

    virtual std::int32_t current_speed() const = 0;
    virtual std::int32_t average_speed() const = 0;
    virtual std::int32_t latest_period_speed() const = 0;
    virtual std::int32_t previous_period_speed() const = 0;
    virtual std::int32_t average_speed_since_reset() const = 0;

    // Stores the user's limit, -1 for none. May be called on any thread.
    virtual void set_speed_limit(std::int32_t limit) = 0;
    // Runs a dispatch pass and a connect step.
    virtual void run_pass() = 0;

protected:
    ~task_dispatcher() = default;
};

} // namespace wendle

#pragma once

#include "download/tasks/engine/p2s_task_event_handler.h"
#include "download/tasks/task/frame_gate.h"
#include "interfaces/tasks/p2sp_task.h"

#include <optional>

namespace ferrant {

// Starts and stops a task's engine for its clients, and tells the events holder of each run's start and end.
//
// A request is accepted or refused at once, by what the clients have asked for so far. Accepted requests
// reach the engine on the frame thread in that order, whichever threads they came from. From a request until
// the end notice of the run that it begins, the task and its events holder are kept alive.
class task_control {
public:
    // All five must outlive it. `engine` is empty once the plug-in is unloaded.
    task_control(IP2spTask& task, frame_gate& gate, std::optional<p2s_task_event_handler>& engine,
                 task_information& info, const task_parameters& parameters)
        : task_(task), gate_(gate), engine_(engine), info_(info), parameters_(parameters) {}

    // The requests of IP2spTask, with its results. Any thread may call.
    HRESULT start();
    HRESULT stop();
    HRESULT stop_async();
    HRESULT restart();
    HRESULT resume();
    void set_start_params(continue_record params);

    // Keeps no reference while the task is at rest.
    void set_holder(IP2spEvents* holder);
    com_ptr<IP2spEvents> holder() const;

    // The engine's side. Frame thread only.

    // Returns the task, or null while it is at rest: its last reference may then be gone.
    com_ptr<IUnknown> hold() const { return run_.task.get(); }
    void on_started();
    void on_ended(exit_type type);
    // Ends a run that the engine has abandoned.
    void on_engine_gone(exit_type type);

private:
    enum class run_state { never_started, started, stopped };
    using request = std::function<void()>;
    using request_lock = std::unique_lock<std::mutex>;

    struct references {
        com_ptr<IP2spTask> task;
        com_ptr<IP2spEvents> holder; // released first, because it may own the task
    };

    HRESULT request_restart(request_lock& lock);
    HRESULT request_run(request_lock& lock, run_state next, request begin);
    bool submit(request_lock& lock, request action);
    bool enqueue(request action);
    void note_stop();

    void stop_engine(std::shared_ptr<std::promise<void>> waiter);
    void release_waiters();
    void release_run_if_at_rest();

    IP2spTask& task_;
    frame_gate& gate_;
    std::optional<p2s_task_event_handler>& engine_;
    task_information& info_;
    const task_parameters& parameters_;

    mutable std::mutex lock_; // for the next four; never held while the engine or a sink is called
    run_state state_ = run_state::never_started;
    continue_record start_params_;
    IP2spEvents* holder_ = nullptr;
    std::size_t queued_requests_ = 0;

    references run_;            // set while an end notice is still to come
    bool is_announced_ = false; // the holder has heard of a start, and not of its end
    bool was_stop_last_ = false;
    std::vector<std::shared_ptr<std::promise<void>>> stop_waiters_;
};

} // namespace ferrant

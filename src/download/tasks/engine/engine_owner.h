#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/tasks/p2sp_events.h"

#include <cstdint>
#include <string>
#include <vector>

struct IDataPipe;
struct ISubTask;

namespace ferrant {

struct hub_info;

// Where a download must be carried on by another kind of task.
struct task_switch {
    std::string url;
    std::string referrer;
    std::string task_text;
    std::string folder;
    std::string name;
    std::vector<std::string> more_urls;
};

// Why a task no longer plays while it downloads. The controller service sees these numbers.
enum class play_end_reason : std::int32_t { mode_changed = 0, completed = 1, failed = 2, stopped = 3 };

// The task, as its engine sees it. The engine calls it on the frame thread, and never from its own
// constructor or destructor. Every event may call the engine.
class engine_owner {
public:
    // Returns a reference that keeps the owner, and with it the engine, alive. The engine holds one from the
    // start of a run until its end was reported, and while it handles a message. Returns null if the owner's
    // last reference is already gone.
    virtual com_ptr<IUnknown> hold() = 0;
    // Forgets what belonged to the last run. The engine resets the task's two records itself.
    virtual void reset_for_restart() = 0;

    // Every run raises each of these two exactly once. The stop event is set before on_ended.
    virtual void on_started() = 0;
    virtual void on_ended(exit_type type) = 0;

    virtual void on_pipe_created(IDataPipe& pipe) = 0;
    virtual void on_pipe_closed(IDataPipe& pipe) = 0;
    virtual void on_file_created(const std::string& path, std::uint64_t file_size) = 0;
    virtual void on_file_size(std::uint64_t file_size) = 0;
    virtual void on_content_reset() = 0;
    virtual void on_sub_task_created(ISubTask& sub_task) = 0;
    virtual void on_sub_task_closed(ISubTask& sub_task) = 0;
    virtual void on_hub_answer(const hub_info& answer) = 0;
    virtual void on_hub_failed() = 0;
    // The run fails right afterwards.
    virtual void on_switch_task(const task_switch& next) = 0;

    // `control` is the dispatcher's IRixControl.
    virtual void on_play_started(IUnknown& control) = 0;
    virtual void on_play_ended(play_end_reason reason) = 0;

protected:
    ~engine_owner() = default;
};

} // namespace ferrant

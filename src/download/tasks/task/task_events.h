#pragma once

#include "download/tasks/engine/engine_owner.h"
#include "download/tasks/task/task_control.h"
#include "interfaces/tasks/p2sp_task_events.h"
#include "plugin_support/com/events_raiser.h"

namespace ferrant {

// Passes what a task's engine reports on to those who listen: the task's sinks, its events holder and the
// controller of played files.
class task_events final : public engine_owner, public plugin_support::CEventsRaiser<IP2spTaskEvents> {
public:
    explicit task_events(task_control& control) : control_(control) {}

    bool has_restarted() const { return has_restarted_; }

private:
    com_ptr<IUnknown> hold() override { return control_.hold(); }
    void reset_for_restart() override { has_restarted_ = true; }
    void on_started() override { control_.on_started(); }
    void on_ended(exit_type type) override { control_.on_ended(type); }

    void on_pipe_created(IDataPipe& pipe) override { raise(&IP2spTaskEvents::OnPipeCreated, &pipe); }
    void on_pipe_closed(IDataPipe& pipe) override { raise(&IP2spTaskEvents::OnPipeClosed, &pipe); }
    void on_file_created(const std::string& path, std::uint64_t file_size) override;
    void on_file_size(std::uint64_t file_size) override { raise(&IP2spTaskEvents::OnFileSize, file_size); }
    void on_content_reset() override { raise(&IP2spTaskEvents::OnContentReset); }
    void on_sub_task_created(ISubTask& sub_task) override {
        raise(&IP2spTaskEvents::OnSubTaskCreated, &sub_task);
    }
    void on_sub_task_closed(ISubTask& sub_task) override {
        raise(&IP2spTaskEvents::OnSubTaskClosed, &sub_task);
    }
    void on_hub_answer(const hub_info& answer) override;
    void on_hub_failed() override { raise(&IP2spTaskEvents::OnHubFailed, nullptr); }
    void on_switch_task(const task_switch& next) override;

    void on_play_started(IUnknown& control) override;
    void on_play_ended(play_end_reason reason) override;

    task_control& control_;
    bool has_restarted_ = false;
};

} // namespace ferrant

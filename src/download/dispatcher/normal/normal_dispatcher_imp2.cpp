#include "download/dispatcher/normal/normal_dispatcher_imp2.h"

#include "download/dispatcher/wrappers/wrapper_manager.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/ranges/list_setters.h"

namespace wendle {

using plugin_support::CRangesSetter;
using plugin_support::range_queue;

namespace {

pass_rules read_rules(bool dispatch_enabled) {
    const auto read = [](std::string_view key, std::uint32_t& value, std::int32_t min) {
        const std::int32_t stored = plugin_support::module_setting.get_int("normal_dispatcher", key,
                                                                           static_cast<std::int32_t>(value));
        value = static_cast<std::uint32_t>(std::max(stored, min));
    };
    pass_rules rules{.dispatch_enabled = dispatch_enabled};
    read("min_divide_len", rules.min_divide_len, 1);
    read("additional_connect_time", rules.additional_connect_time, 0);
    read("max_dispatch_server_pipe_count", rules.max_dispatch_server_pipe_count, 1);
    return rules;
}

// Gives a pipe that has fallen silent a new connection. It loses its ranges, which this pass hands out again.
void reopen_if_stalled(data_pipe_wrapper& pipe) {
    if (!pipe.is_stalled() || pipe.pipe().MustStayOpen()) return;
    pipe.charge_retry();
    pipe.open();
}

pipe_snapshot snapshot_of(const data_pipe_wrapper& pipe) {
    const pipe_ranges& reported = pipe.ranges();
    pipe_snapshot snapshot{.current_ranges = reported.assigned,
                           .own_ranges = reported.can_download,
                           .ready = reported.ready,
                           .held = reported.held,
                           .connect_time = pipe.connect_time()};
    if (pipe.state() == connect_state::connected && reported.pipe_position != IDataPipe::no_position)
        snapshot.position = reported.pipe_position;
    if (const std::int32_t speed = pipe.speed().current_speed(); speed != unknown_speed)
        snapshot.speed = static_cast<std::uint32_t>(speed);
    return snapshot;
}

} // namespace

normal_dispatcher_imp2::normal_dispatcher_imp2(IErrorCorrect* error_correct,
                                               IPriorityRangesGetter* priority_ranges,
                                               IUndownloadRangesGetter* undownload_ranges,
                                               wrapper_manager& wrappers, bool dispatch_enabled)
    : error_correct_(error_correct), priority_ranges_(priority_ranges), undownload_ranges_(undownload_ranges),
      wrappers_(wrappers), rules_(read_rules(dispatch_enabled)) {}

void normal_dispatcher_imp2::dispatch_ranges(const range_queue& reassign_ranges) {
    // This comes first because it reaches the task engine, which may change the ranges and the pipes.
    for (const auto& pipe : wrappers_.all_pipe_wrappers()) reopen_if_stalled(*pipe);

    pass_inputs task = gather_task_ranges();
    task.reassign_ranges = reassign_ranges;
    const pipe_wrappers pipes = wrappers_.all_pipe_wrappers();
    for (const auto& pipe : pipes) task.pipes.push_back(snapshot_of(*pipe));
    for (const assignment& given : plan_pass(std::move(task), rules_))
        pipes[given.pipe]->assign_ranges(given.ranges);
}

pass_inputs normal_dispatcher_imp2::gather_task_ranges() const {
    pass_inputs task;
    range_queue errors; // the setter keeps the blocks as they are, without merging them
    CRangesSetter undownloaded_setter(&task.undownloaded);
    CRangesSetter error_setter(&errors);
    CRangesSetter priority_setter(&task.priority);
    undownload_ranges_->GetUndownloadRanges(&undownloaded_setter, &task.file_size);
    error_correct_->GetCorrectingRanges(&error_setter);
    priority_ranges_->GetPriorityRanges(&priority_setter);
    task.error_list = std::move(errors.ranges());
    return task;
}

} // namespace wendle

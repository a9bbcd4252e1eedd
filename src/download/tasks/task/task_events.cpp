#include "download/tasks/task/task_events.h"

#include "download/hub_protocol/hub_info.h"
#include "download/tasks/content_ids/content_id_view.h"
#include "interfaces/tasks/rix_controller.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"

namespace ferrant {

using plugin_support::query_service;
using plugin_support::STRING_EX;

void task_events::on_file_created(const std::string& path, std::uint64_t file_size) {
    raise(&IP2spTaskEvents::OnFileCreated, STRING_EX(path), file_size);
}

void task_events::on_hub_answer(const hub_info& answer) {
    raise(&IP2spTaskEvents::OnHubResult, static_cast<std::uint32_t>(answer.resources.size()),
          answer.file_size, view_of(answer.cid), view_of(answer.gcid), view_of(answer.bcids),
          static_cast<std::uint32_t>(answer.bcids.size()), answer.block_size);
}

void task_events::on_switch_task(const task_switch& next) {
    const plugin_support::STRING_ARRAY_EX more_urls(next.more_urls);
    for (const com_ptr<IP2spTaskEvents>& sink : sinks())
        if (const auto switcher = sink.as<IP2spTaskEventsEx>())
            switcher->OnSwitchTask(STRING_EX(next.url), STRING_EX(next.referrer), STRING_EX(next.task_text),
                                   STRING_EX(next.folder), STRING_EX(next.name), more_urls);
}

// The controller knows the task as its clients do: by its shell, which is the events holder.
void task_events::on_play_started(IUnknown& control) {
    const auto shell = control_.holder().as<IP2spTask>();
    if (const auto controller = query_service<IRixController>(); controller && shell)
        controller->OnPlayStarted(shell.get(), &control);
}

void task_events::on_play_ended(play_end_reason reason) {
    const auto shell = control_.holder().as<IP2spTask>();
    if (const auto controller = query_service<IRixController>(); controller && shell)
        controller->OnPlayEnded(shell.get(), static_cast<std::int32_t>(reason));
}

} // namespace ferrant

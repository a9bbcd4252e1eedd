#include "download/tasks/task/task_events.h"

#include "download/hub_protocol/hub_info.h"
#include "interfaces/rix_controller.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"

namespace ferrant {

using plugin_support::query_service;
using plugin_support::STRING_EX;

namespace {

tagSTRING bytes_of(const void* data, std::size_t length) {
    return STRING_EX(std::string_view(static_cast<const char*>(data), length));
}

} // namespace

void task_events::on_file_created(const std::string& path, std::uint64_t file_size) {
    raise(&IP2spTaskEvents::OnFileCreated, STRING_EX(path), file_size);
}

void task_events::on_hub_answer(const hub_info& answer) {
    const auto id = [](const std::optional<content_id>& given) {
        return given ? bytes_of(given->data(), given->size()) : tagSTRING();
    };
    raise(&IP2spTaskEvents::OnHubResult, static_cast<std::uint32_t>(answer.resources.size()),
          answer.file_size, id(answer.cid), id(answer.gcid),
          bytes_of(answer.bcids.data(), answer.bcids.size() * sizeof(content_id)),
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

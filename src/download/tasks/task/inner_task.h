#pragma once

#include "download/tasks/task/frame_gate.h"
#include "download/tasks/task/task_request.h"
#include "interfaces/com/com_ptr.h"
#include "interfaces/tasks/p2sp_task.h"

#include <optional>

namespace ferrant {

// Who carries out a download: a CP2spTask, or a task of the media module.
enum class task_provider { download_manager, media_module };

// Returns who serves this URL, or nothing if it is no URL or nobody does.
std::optional<task_provider> find_provider(std::string_view url);

// Creates a task that has an IP2spEventsHolder. Returns null if the provider is missing or fails, or if the
// gate is closed.
com_ptr<IP2spTask5> create_inner_task(const std::shared_ptr<frame_gate>& gate, task_provider provider,
                                      const task_request& request);

} // namespace ferrant

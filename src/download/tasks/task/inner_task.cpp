#include "download/tasks/task/inner_task.h"

#include "download/pipes/server_protocols.h"
#include "download/tasks/task/p2sp_task.h"
#include "interfaces/tasks/media_module.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"

namespace ferrant {
namespace {

using plugin_support::STRING_EX;

com_ptr<IUnknown> create_media_task(const task_request& request) {
    const auto module = plugin_support::query_service<IMediaModule>();
    if (!module) return nullptr;
    const STRING_EX url(request.url), referrer(request.referrer), text(request.task_text),
        folder(request.folder), name(request.name);
    com_ptr<IUnknown> task;
    switch (request.kind) {
    case task_kind::pre_download: module->CreatePreTask(url, referrer, task.out()); break;
    case task_kind::fresh: module->CreateTask(url, referrer, text, folder, name, task.out()); break;
    case task_kind::continued: module->ContinueTask(url, referrer, text, folder, name, 0, task.out()); break;
    }
    return task;
}

} // namespace

std::optional<task_provider> find_provider(std::string_view url) {
    plugin_support::url_record parsed;
    if (!parse_url(url, parsed) || !is_supported_server_protocol(parsed.protocol())) return std::nullopt;
    const bool is_stream = parsed.protocol() == plugin_support::protocol_rtsp ||
                           parsed.protocol() == plugin_support::protocol_rtspt;
    return is_stream ? task_provider::media_module : task_provider::download_manager;
}

com_ptr<IP2spTask5> create_inner_task(const std::shared_ptr<frame_gate>& gate, task_provider provider,
                                      const task_request& request) {
    return gate->call([&]() -> com_ptr<IP2spTask5> {
        if (!gate->is_open()) return nullptr;
        if (provider == task_provider::download_manager)
            return com_ptr<IP2spTask5>::attach(new CP2spTask(gate, request));
        const com_ptr<IUnknown> task = create_media_task(request);
        return task.as<IP2spEventsHolder>() ? task.as<IP2spTask5>() : nullptr;
    });
}

} // namespace ferrant

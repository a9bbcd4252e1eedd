/*
 * Wraps the dispatcher's COM interface in plain C++ calls for one task. The factory at the end
 * obtains the bridge from the dispatcher service, and every method then passes its work on to that
 * bridge.
 */
#include "download/tasks/engine/dispatcher_bridge.h"

#include "interfaces/dispatcher/resource.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/ranges/list_setters.h"

namespace ferrant {

std::vector<com_ptr<IResource>> dispatcher_bridge::get_resources() const {
    std::vector<resource_handle> handles;
    plugin_support::CResourcesSetter setter(&handles);
    bridge_->GetResources(&setter);
    std::vector<com_ptr<IResource>> resources;
    // The setter collects bare handles, which are interface pointers in integer form. They are
    // turned back here and held by com_ptr.
    for (const resource_handle handle : handles) resources.emplace_back(reinterpret_cast<IResource*>(handle));
    return resources;
}

void dispatcher_bridge::remove_all_resources() const {
    // Loops over a separate list, so removing a resource from the bridge cannot disturb the
    // iteration.
    for (const com_ptr<IResource>& resource : get_resources()) bridge_->RemoveResource(resource.get());
}

HRESULT dispatcher_bridge::dispatch_ranges(const range_queue& ranges) const {
    const tagRANGE_ARRAY array = plugin_support::range_queue_to_array(ranges);
    return bridge_->DispatchRanges(array.count, array.items);
}

std::int32_t dispatcher_bridge::get_download_speed() const {
    std::int32_t speed = 0;
    // A failed call counts as a speed of 0, whatever it left in the variable.
    return succeeded(bridge_->GetDownloadSpeed(&speed)) ? speed : 0;
}

std::optional<dispatcher_bridge> create_dispatcher_bridge(IErrorCorrect& error_correct,
                                                          IPriorityRangesGetter& priority_ranges,
                                                          IUndownloadRangesGetter& undownload_ranges,
                                                          ITaskInfoForDispatcher& task_info) {
    const auto service = plugin_support::query_service<IDownloadDispatcher>();
    if (!service) return std::nullopt;
    com_ptr<IDispatcherBridge> bridge;
    service->CreateTaskDispatcher(&error_correct, &priority_ranges, &undownload_ranges, &task_info,
                                  bridge.out());
    // The pointer decides, not the call's result: without a bridge the caller gets nullopt, as
    // without the service.
    if (!bridge) return std::nullopt;
    return dispatcher_bridge(*bridge);
}

} // namespace ferrant

#pragma once

#include "download/tasks/service/service_events.h"
#include "download/tasks/sub_task/sub_task_parameters.h"
#include "download/tasks/task/inner_task.h"
#include "interfaces/tasks/p2sp.h"
#include "plugin_support/com/unknown_base.h"

namespace ferrant {

// The download service: it creates tasks, looks at the files that they have left, and tells its sinks when
// one starts or ends. Clients may hold it and its tasks beyond the plug-in's Unload.
class CP2spDownload final : public plugin_support::counted<plugin_support::CUnknownMultiThread, IP2sp2> {
public:
    // Call these two on the frame thread.
    CP2spDownload() : counted("CP2spDownload") {}
    // Ends every run, takes the engines out of the tasks that are still held, and releases the
    // sinks. No task can be created afterwards.
    void shut_down();

    HRESULT Advise(IP2spEvents* sink) override { return events_->Advise(sink); }
    HRESULT Unadvise(IP2spEvents* sink) override { return events_->Unadvise(sink); }

    HRESULT CreateTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                       tagSTRING name, IP2spTask** task) override;
    HRESULT ContinueTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                         tagSTRING name, IP2spTask** task) override;
    HRESULT CreatePreTask(tagSTRING url, tagSTRING referrer, IP2spTask** task) override;

    HRESULT CheckTaskFiles(tagSTRING path) override;
    HRESULT GetNameWithoutTempSuffix(tagSTRING name, IStringSetter* result) override;
    HRESULT GetTaskUrls(tagSTRING path, IStringSetter* url, IStringSetter* referrer) override;
    HRESULT SetTaskUrls(tagSTRING path, tagSTRING url, tagSTRING referrer) override;
    HRESULT DeleteTaskFiles(tagSTRING path) override;

    HRESULT CreateSubTaskByCid(tagSTRING cid, tagSTRING gcid, std::uint64_t start, std::uint64_t size,
                               IUnknown* channel, IDispatcherBridge* dispatcher, IDataOutput* output,
                               IUnknown* peer_context, std::int32_t flag, std::int32_t mode,
                               std::int32_t uses_issue_hub, IP2spSubTask** sub_task) override;
    HRESULT CreateSubTaskByUrl(tagSTRING url, tagSTRING referrer, tagSTRING name, IUnknown* channel,
                               IDispatcherBridge* dispatcher, IDataOutput* output, IUnknown* peer_context,
                               std::int32_t flag, std::int32_t mode, std::int32_t uses_issue_hub,
                               IP2spSubTask** sub_task) override;
    HRESULT CreateSubTaskByUrl2(tagSTRING url, tagSTRING referrer, tagSTRING name, IUnknown* channel,
                                IDispatcherBridge* dispatcher, IDataOutput* output, IUnknown* peer_context,
                                std::int32_t flag, std::int32_t mode, std::int32_t uses_issue_hub,
                                std::uint64_t size, IP2spSubTask** sub_task) override;

private:
    void* find_other_interface(const guid& id) override;
    HRESULT continue_task(const std::string& path, task_request request, IP2spTask** task);
    HRESULT create_shell(task_provider provider, const task_request& request, IP2spTask** task);
    HRESULT create_sub_task(const std::shared_ptr<sub_task_parameters>& parameters, IP2spSubTask** sub_task);

    const std::shared_ptr<frame_gate> gate_ = std::make_shared<frame_gate>();
    const com_ptr<service_events> events_ = platform::make_object<service_events>();
};

} // namespace ferrant

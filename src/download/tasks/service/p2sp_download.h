#pragma once

#include "interfaces/p2sp.h"
#include "interfaces/p2sp_events.h"
#include "plugin_support/com/events_raiser.h"
#include "plugin_support/com/unknown_base.h"

namespace ferrant {

// The download service: it creates tasks, looks at the files that they have left, and tells its sinks when
// one starts or ends. Clients may hold it and its tasks beyond the plug-in's Unload.
class CP2spDownload final : public plugin_support::counted<plugin_support::CUnknownMultiThread, IP2sp2>,
                            private plugin_support::CEventsRaiser<IP2spEvents> {
public:
    CP2spDownload() : counted("CP2spDownload") {}

    void raise_task_started(IP2spTask* task);
    void raise_task_event(IP2spTask* task, std::int32_t type);

    HRESULT Advise(IP2spEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IP2spEvents* sink) override { return CEventsRaiser::Unadvise(sink); }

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

    // There are no sub-tasks.
    HRESULT CreateSubTaskByCid(tagSTRING, tagSTRING, std::uint64_t, std::uint64_t, IUnknown*,
                               IDispatcherBridge*, IDataOutput*, IUnknown*, std::int32_t, std::int32_t,
                               std::int32_t, IP2spSubTask**) override {
        return E_NOTIMPL;
    }
    HRESULT CreateSubTaskByUrl(tagSTRING, tagSTRING, tagSTRING, IUnknown*, IDispatcherBridge*, IDataOutput*,
                               IUnknown*, std::int32_t, std::int32_t, std::int32_t, IP2spSubTask**) override {
        return E_NOTIMPL;
    }
    HRESULT CreateSubTaskByUrl2(tagSTRING, tagSTRING, tagSTRING, IUnknown*, IDispatcherBridge*, IDataOutput*,
                                IUnknown*, std::int32_t, std::int32_t, std::int32_t, std::uint64_t,
                                IP2spSubTask**) override {
        return E_NOTIMPL;
    }

private:
    void* find_other_interface(const guid& id) override;
};

} // namespace ferrant

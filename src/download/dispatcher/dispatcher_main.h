#pragma once

#include "interfaces/dispatcher/download_dispatcher.h"
#include "interfaces/host/setting_events.h"
#include "interfaces/servers/stat_object.h"
#include "platform/com/com_object.h"

namespace wendle {

// The dispatcher's service: it creates the tasks' bridges, and passes the user's limits to the global
// dispatcher. The library's singletons exist from its construction until shut_down.
class CDispatcherMain final : public platform::com_object<IDownloadDispatcher2, IStatObject, ISettingEvents> {
public:
    CDispatcherMain();
    // Makes all later calls that need the singletons fail with E_UNEXPECTED.
    void shut_down();

    HRESULT CreateTaskDispatcher(IErrorCorrect* error_correct, IPriorityRangesGetter* priority_ranges,
                                 IUndownloadRangesGetter* undownload_ranges,
                                 ITaskInfoForDispatcher* task_info, IDispatcherBridge** bridge) override;
    // These five may be called on any thread.
    HRESULT GetTotalDownloadSpeed(std::int32_t* bytes_per_second) override;
    HRESULT SetGlobalConnectionLimit(std::int32_t limit) override;
    HRESULT SetSynConnectionLimit(std::int32_t limit) override;
    HRESULT SetGlobalTcpConnectionLimit(std::int32_t limit) override;
    HRESULT SetGlobalUdtConnectionLimit(std::int32_t limit) override;

    HRESULT GetName(IStringSetter* name) override;
    HRESULT GetData(IZuData** record) override;
    HRESULT OnReportResult(guid, std::int32_t, IZuData*) override { return S_OK; }

    HRESULT OnInt64Changed(tagSTRING section, tagSTRING key, std::int64_t before, std::int64_t now) override;
    HRESULT OnIntChanged(tagSTRING section, tagSTRING key, std::int32_t before, std::int32_t now) override;
    HRESULT OnStringChanged(tagSTRING, tagSTRING, tagSTRING, tagSTRING) override { return S_OK; }

private:
    void* find_other_interface(const guid& id) override;
    // Runs an action on the global dispatcher, unless that is gone.
    template <class Action>
    HRESULT with_global(Action action);

    bool running_ = true; // guarded by lock_
};

} // namespace wendle

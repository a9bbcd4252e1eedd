#pragma once

#include "interfaces/servers/zu_statistics.h"
#include "plugin_support/framework_client/frame_calls.h"
#include "plugin_support/framework_client/timeout_handler.h"
#include "plugins/stat/report_handler.h"
#include "plugins/stat/source_list.h"

#include <optional>

namespace zu_stat {

// The statistics service. It works on the frame thread; calls from other threads are taken there, and wait.
// Callers may hold it for longer than the plug-in is loaded.
class CZuStatistic final : public platform::com_object<IZuStatistics>,
                           private plugin_support::timeout_handler {
public:
    CZuStatistic(com_ptr<IBackAgent> agent, std::string peer_id);

    // Drops all sources and reports, and refuses all further calls.
    void stop();

    HRESULT AddPassiveObject(IStatObject* source) override;
    HRESULT RemovePassiveObject(IStatObject* source) override;
    HRESULT AddStatObject(IStatObject* source) override;
    HRESULT RemoveStatObject(IStatObject* source) override;
    HRESULT ReportStatObject(guid report_id, IStatObject* source) override;
    HRESULT ReportData(std::uint32_t module_length, const char* module, IZuData* record) override;

private:
    enum timer : std::uint32_t { passive_report_check = 0 };

    template <class Action>
    HRESULT on_frame_thread(Action action);
    HRESULT report_source(const guid& report_id, IStatObject* source);

    void on_timeout(std::uint32_t timer_id) override;
    void check_passive_report();
    void passive_report(std::int64_t now);

    const com_ptr<plugin_support::frame_calls> calls_ = platform::make_object<plugin_support::frame_calls>();
    std::optional<report_handler> reports_; // until stop
    source_list active_;
    source_list passive_;
};

} // namespace zu_stat

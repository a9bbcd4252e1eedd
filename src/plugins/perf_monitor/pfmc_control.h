#pragma once

#include "interfaces/servers/stat_object.h"
#include "interfaces/servers/zu_pfmc.h"
#include "interfaces/servers/zu_statistics.h"
#include "platform/com/com_object.h"
#include "plugin_support/framework_client/timeout_handler.h"
#include "plugin_support/host_access/zu_data.h"
#include "plugins/perf_monitor/pfmc_sample.h"

#include <vector>

namespace dorrin {

// The performance monitor. It sends the statistics server a report, whose reply says when to report again or
// to sample the process first, how often and for how long. So the first report is empty. A reply that asks
// for neither, or a report that has failed too often, ends the monitoring. Frame thread only.
class CPfmcControlImp final : public platform::com_object<IStatObject, IZuPfmc>,
                              private plugin_support::timeout_handler {
public:
    CPfmcControlImp();

    void start();
    void stop();
    // Stops using a service that the host is about to remove.
    void release_service(const guid& id);

    HRESULT GetName(IStringSetter* name) override;
    HRESULT GetData(IZuData** record) override;
    HRESULT OnReportResult(guid report_id, std::int32_t result, IZuData* reply) override;

private:
    void on_timeout(std::uint32_t timer_id) override;
    // Starts a timer, unless the time is a day or more.
    void start_timer(std::uint32_t timer_id, std::uint64_t seconds);

    void report();
    void retry_report();
    // Does what the server's reply asks for.
    void follow(const plugin_support::zu_data& reply);

    void start_window();
    void tick();
    void end_window();
    void stop_io_list();

    const std::uint32_t retry_limit_;
    const std::uint32_t retry_interval_; // in seconds
    com_ptr<IZuStatistics> statistics_;  // while the monitor is registered there
    plugin_support::zu_data record_;     // the next report
    std::uint32_t failures_ = 0;         // reports in a row

    // The window in which the process is sampled, or its last one.
    std::uint64_t period_ = 0; // in seconds
    std::uint64_t ticks_left_ = 0;
    usage_meter usage_;
    std::vector<pfmc_sample> samples_;
    com_ptr<io_list_service> io_list_; // while it is recording
};

} // namespace dorrin

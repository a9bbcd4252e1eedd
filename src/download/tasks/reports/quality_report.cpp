#include "download/tasks/reports/quality_report.h"

#include "download/hub_protocol/hub_factory.h"
#include "download/tasks/reports/reported_urls.h"
#include "plugin_support/host_access/peer_info.h"
#include "plugin_support/host_access/setting.h"

#include <algorithm>

namespace ferrant {
namespace {

using plugin_support::module_setting;

// Sums the samples that lasted longer than the threshold. Returns nothing if there are none.
std::optional<cmd_report_res_quality::resource> measure(const server_resource& server,
                                                        std::uint32_t threshold) {
    cmd_report_res_quality::resource quality{get_reported_urls(server)};
    std::uint64_t speeds = 0, count = 0;
    for (const speed_sample& sample : server.speed_samples()) {
        if (sample.milliseconds <= threshold) continue;
        quality.bytes += sample.bytes;
        quality.milliseconds += sample.milliseconds;
        speeds += sample.bytes_per_second;
        count += sample.count;
    }
    if (quality.milliseconds == 0) return std::nullopt;
    quality.average_speed = static_cast<std::uint32_t>(speeds / std::max<std::uint64_t>(count, 1));
    return quality;
}

} // namespace

void report_res_quality(const task_information& info, const server_res_store& store,
                        std::uint32_t run_milliseconds) {
    const auto threshold =
        static_cast<std::uint32_t>(module_setting.get_int("report", "speed_stat_time_threshold", 0));
    if (info.is_play_requested || run_milliseconds <= threshold) return;

    cmd_report_res_quality report;
    for (const com_ptr<server_resource>& server : store.resources())
        if (auto quality = measure(*server, threshold)) report.resources.push_back(std::move(*quality));
    if (report.resources.empty()) return;
    report.peer_id = plugin_support::get_peer_id();
    report.run_milliseconds = run_milliseconds;
    report.file_size = info.file_info_ptr()->get_file_size();
    if (info.is_tcid_ok) report.cid = info.cid;
    if (info.is_gcid_ok) report.gcid = info.gcid;
    report.user_download_speed_limit =
        static_cast<std::uint32_t>(module_setting.get_user_download_speed_limit());
    get_hub_factory().reports().send_report(std::move(report));
}

} // namespace ferrant

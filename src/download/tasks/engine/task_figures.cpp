#include "download/tasks/engine/task_figures.h"

#include "download/hub_protocol/backend_agents.h"
#include "download/pipes/url_for_log.h"
#include "plugin_support/host_access/peer_info.h"
#include "plugin_support/host_access/setting.h"

#include <algorithm>

namespace ferrant {
namespace {

using plugin_support::module_setting;

bool runs(const task_information& info) {
    return info.state < result_state::stopped;
}

bool has_delivered(const com_ptr<IResource>& resource) {
    std::uint64_t bytes = 0;
    return succeeded(resource->GetReceivedBytes(&bytes)) && bytes != 0;
}

// Sums the samples that lasted longer than the threshold. Returns nothing if there are none.
std::optional<cmd_report_res_quality::resource> measure(const server_resource& server,
                                                        std::uint32_t threshold) {
    cmd_report_res_quality::resource quality;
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
    quality.url = url_for_log(server.url());
    if (server.current_url() != server.url()) quality.redirected_url = url_for_log(server.current_url());
    quality.referrer = url_for_log(server.referrer());
    return quality;
}

} // namespace

origin_status_code get_origin_status(const server_res_store& store) {
    switch (store.origin_resource()->get_dispatch_state()) {
    case p2sp_resource::DISPATCHED: return origin_connecting;
    case p2sp_resource::DOWNLOADING: return origin_downloading;
    case p2sp_resource::FAILED: return origin_failed;
    default: return origin_idle;
    }
}

search_status get_search_status(const task_information& info, const server_res_store& store) {
    return {.source_count = runs(info) ? static_cast<std::int32_t>(store.resources().size()) - 1 : 0};
}

std::vector<pipe_info> get_pipe_info(const task_information& info, const server_res_store& store) {
    std::vector<pipe_info> entries;
    if (!runs(info)) return entries;
    for (const com_ptr<server_resource>& server : store.resources()) {
        const resource_entry figures = info.resources.get(server->info_index());
        pipe_info& entry = entries.emplace_back();
        entry.state = figures.state;
        entry.url_length = static_cast<std::uint32_t>(figures.url.copy(entry.url, sizeof entry.url));
        entry.received_bytes = figures.received_bytes;
        entry.connection_peak = figures.connection_peak;
    }
    return entries;
}

source_statistics get_source_statistics(const server_res_store& store) {
    const auto [delivering, bytes] = store.sum_figures();
    return {.server_count = static_cast<std::uint8_t>(store.resources().size()),
            .delivering_server_count = static_cast<std::uint8_t>(delivering),
            .server_bytes = bytes,
            .total_bytes = bytes};
}

task_statistics get_statistics(const server_res_store& store) {
    return {.origin_bytes = store.origin_resource()->received_bytes(),
            .server_bytes = store.sum_figures().bytes};
}

void write_final_statistics(error_info& result, resource_mode mode, const server_resource& origin,
                            const std::vector<com_ptr<IResource>>& dispatched) {
    if (result.failure_class == no_failure_class)
        result.failure_class = origin.received_bytes() != 0 ? failure_after_data : failure_before_data;
    if (result.result_detail != no_result_detail) return;
    if (dispatched.size() == 1)
        result.result_detail = origin_only_detail(mode);
    else
        result.result_detail =
            std::ranges::any_of(dispatched, has_delivered) ? detail_some_delivered : detail_none_delivered;
}

result_detail_code origin_only_detail(resource_mode mode) {
    return mode == resource_mode::origin_only ? detail_origin_only : detail_no_hub_result;
}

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
    get_statistic_report_handler()->send_report(std::move(report));
}

} // namespace ferrant

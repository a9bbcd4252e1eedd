#include "download/tasks/reports/res_gather.h"

#include "download/tasks/reports/reported_urls.h"
#include "plugin_support/files/temp_filename.h"
#include "plugin_support/host_access/peer_info.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/machine/address_text.h"
#include "plugin_support/machine/p2sp_utility.h"
#include "plugin_support/url/url_for_log.h"

#include <algorithm>
#include <set>

namespace ferrant {
namespace {

using plugin_support::get_peer_id;
using plugin_support::module_setting;
using plugin_support::url_for_log;

std::uint8_t cut_to_byte(std::size_t count) {
    return static_cast<std::uint8_t>(std::min<std::size_t>(count, UINT8_MAX));
}

bool needs_login(const server_resource& server) {
    return server.url().user != "anonymous" || server.current_url().user != "anonymous";
}

} // namespace

res_gather::res_gather(task_parts task)
    : task_(task),
      insert_size_(std::uint64_t{static_cast<std::uint32_t>(module_setting.get_int("hub", "insert_size", 0))}
                   << 10) {}

res_gather::file_ids res_gather::ids_of(const hub_info& answer) {
    return {answer.file_size, answer.cid.value_or(content_id()), answer.gcid};
}

void res_gather::set_hub_info(const hub_info& accepted, query_facts query) {
    if (accepted_) return;
    accepted_ = {.file = ids_of(accepted),
                 .gcid_level = accepted.gcid_level,
                 .has_bcids = !accepted.bcids.empty(),
                 .allows_vote = (accepted.flags & hub_info::allows_vote) != 0,
                 .query = std::move(query)};
}

hub_cmd_tcp_handler& res_gather::hub() const {
    return get_hub_factory().commands(task_.parameters.uses_main_hub ? hub_endpoint::main
                                                                     : hub_endpoint::issue);
}

// The end of a run.

void res_gather::report_end(bool is_media_open) {
    delivered_ = sum_delivered(task_.files.record().ranges.url_totals(), origin().text());
    if (!get_hub_factory().has_hub()) return;
    if (is_media_open && file().get_file_size() > insert_size_ && !task_.files.is_waiting_for_hub()) {
        report_insert_or_vote();
        report_host();
    }
    report_dwstat(is_media_open);
    report_abnormal();
    if (accepted_)
        report_change(accepted_->file.cid != task_.info.cid ? task_.files.cid_urls()
                                                            : std::vector<std::string>());
}

void res_gather::report_failure(std::int32_t failure_code) {
    if (!get_hub_factory().has_hub()) return;
    if (accepted_) report_change({});
    cmd_report_download_failure report{describe_run()};
    report.failure_code = failure_code;
    if (accepted_) report.hub_cid = accepted_->file.cid;
    report.peer_count = task_.task.get_peer_counts().count;
    if (const std::uint64_t size = file().get_file_size())
        report.percent = static_cast<std::uint8_t>(file().received_length() * 100 / size);
    get_hub_factory().reports().send_report(std::move(report));
}

run_report res_gather::describe_run() const {
    run_report report{get_reported_urls(origin())};
    report.peer_id = get_peer_id();
    report.report_text = task_.parameters.report_text.get();
    report.report_value = task_.parameters.report_value.get();
    report.naming_policy = task_.parameters.naming_policy;
    report.file_size = file().get_file_size();
    report.server_ip = origin().server_ip();
    report.local_ip = plugin_support::string_to_ipv4(plugin_support::get_local_ip());
    report.upload_speed_limit =
        static_cast<std::uint32_t>(std::max(module_setting.get_user_upload_speed_limit(), 0));
    report.end_flags = get_end_flags();
    report.resource_count = cut_to_byte(task_.store.resources().size());
    report.peer_flag = task_.task.get_peer_counts().flag;
    return report;
}

std::uint32_t res_gather::get_end_flags() const {
    const task_information& info = task_.info;
    return (info.error.failed_checks != 0 ? run_report::had_wrong_blocks : 0u) |
           (info.error.tolerated ? run_report::tolerated_one : 0u) |
           (info.is_play_requested ? run_report::played : 0u) |
           (task_.files.is_origin_failed() ? run_report::origin_wavered : 0u);
}

void res_gather::report_dwstat(bool is_media_open) {
    const task_parameters& parameters = task_.parameters;
    const task_information& info = task_.info;
    const hub_statistic& statistic = task_.files.record().statistic;

    cmd_report_dwstat report{describe_run()};
    report.cid = info.cid;
    report.gcid = info.gcid;
    report.query_value = static_cast<std::uint32_t>(parameters.query_value);
    if (accepted_ && accepted_->query.is_client_cid) report.query_value |= cmd_report_dwstat::client_gave_cid;
    report.origin_bytes = delivered_.origin;
    report.other_server_bytes = delivered_.other_servers;
    report.peer_bytes = delivered_.peers;
    report.scdn_bytes = delivered_.scdn;
    report.dcdn_bytes = delivered_.dcdn;
    report.relay_bytes = delivered_.relay;
    report.bt_bytes = delivered_.bt;
    report.emule_bytes = delivered_.emule;
    report.statistic_total = static_cast<std::uint32_t>(statistic.get_total());
    report.seconds = statistic.elapsed_seconds();
    report.file_name = file().get_file_name();
    report.extension = plugin_support::get_file_ext_lower(report.file_name);
    report.delivering_count = cut_to_byte(task_.store.sum_figures().delivering_resources);
    report.sources = task_.task.get_source_statistics();
    report.result = task_.task.get_query_flags() | (is_media_open ? cmd_report_dwstat::media_was_open : 0u);
    if (info.error.result_detail == detail_origin_only)
        report.result |= cmd_report_dwstat::was_origin_only;
    else if (info.error.result_detail != detail_no_hub_result)
        report.result |= cmd_report_dwstat::had_other_sources;
    report.task_text = task_.task.get_text();

    report.is_peer_known = plugin_support::get_peer_flag() != 0;
    report.product_flag = module_setting.get_product_flag();
    report.version = module_setting.get_vorhelm_version();
    report.partner_id = module_setting.get_partner_id();
    report.user_name = module_setting.get_user_name();
    get_hub_factory().reports().send_report(std::move(report));
}

void res_gather::report_abnormal() {
    const task_information& info = task_.info;
    const std::uint64_t size = file().get_file_size();
    if (latest_.size == 0 ||
        (latest_.size == size && latest_.cid == info.cid && latest_.gcid.value_or(info.gcid) == info.gcid))
        return;
    cmd_report_abnormal report{get_reported_urls(origin())};
    report.full_url = url_for_log(origin().url());
    report.peer_id = get_peer_id();
    report.report_text = task_.parameters.report_text.get();
    report.hub_size = latest_.size;
    report.file_size = size;
    report.hub_cid = latest_.cid;
    report.cid = info.cid;
    report.hub_gcid = latest_.gcid;
    report.gcid = info.gcid;
    report.file_name = file().get_file_name();
    get_hub_factory().reports().send_report(std::move(report));
}

// Where the file can be had.

void res_gather::report_insert_or_vote() {
    const bool hub_has_bcids = accepted_ && accepted_->has_bcids && accepted_->file.gcid == task_.info.gcid;
    if (hub_has_bcids && accepted_->gcid_level >= delivered_.get_gcid_level() &&
        !accepted_->query.is_cid_query && !task_.info.hub_file_extension.empty())
        report_vote();
    else
        report_insert(hub_has_bcids);
}

void res_gather::report_vote() {
    if (!accepted_->allows_vote || accepted_->query.url.empty()) return;
    hub().send_vote_urlinfo({.peer_id = get_peer_id(),
                             .url = url_for_log(accepted_->query.url),
                             .file_size = file().get_file_size(),
                             .cid = task_.info.cid,
                             .gcid = task_.info.gcid,
                             .gcid_level = delivered_.get_gcid_level(),
                             .origin_url = url_for_log(origin().text())});
}

void res_gather::report_insert(bool hub_has_bcids) {
    using insert = cmd_insert_server;
    const task_information& info = task_.info;
    const cfgdata_info& record = task_.files.record();
    const server_resource* server = task_.store.find_resource(delivered_.only_server);
    if (!server) server = &origin();

    insert command{get_reported_urls(*server)};
    if (is_redirected_to_page(*server)) command.redirected_url.clear();
    command.peer_id = get_peer_id();
    command.file_size = file().get_file_size();
    command.cid = info.cid;
    command.gcid = info.gcid;
    command.gcid_level = delivered_.get_gcid_level();
    command.block_size = record.block_size();
    command.extension = plugin_support::get_file_ext_lower(file().get_file_name());
    command.origin_gave_nothing = delivered_.origin == 0;
    command.needs_login = needs_login(*server);
    command.server_ip = server->server_ip();
    command.end_flags = get_end_flags();
    if (!accepted_ || accepted_->query.is_cid_query) command.flags |= insert::no_hub_cid;
    if (!accepted_ || accepted_->gcid_level < command.gcid_level) command.flags |= insert::level_is_higher;
    if (accepted_ && accepted_->file.gcid.value_or(info.gcid) != info.gcid)
        command.flags |= insert::gcid_differs;
    if (!accepted_ || !accepted_->has_bcids) command.flags |= insert::no_hub_bcids;
    if (info.hub_file_extension.empty()) command.flags |= insert::no_hub_extension;
    command.data_file_byte = record.data_file_byte;
    if (!hub_has_bcids)
        for (const auto& [block, bcid] : record.verified_bcids) command.bcids.push_back(bcid);
    hub().send_insert_server(std::move(command));
}

void res_gather::report_host() {
    std::set<std::string> hosts;
    for (const auto& [source, bytes] : task_.files.record().statistic.named_counters) {
        plugin_support::url_record url;
        if (parse_url(source, url)) hosts.insert(url.host);
    }
    hub().send_report_host({{hosts.begin(), hosts.end()}});
}

// Servers that have another file, or none. `sample_urls` have delivered samples of another content id than
// the hub's.
void res_gather::report_change(const std::vector<std::string>& sample_urls) {
    using change = cmd_report_change_ex;
    const file_ids& hub_file = accepted_->file;
    change command{.peer_id = get_peer_id(),
                   .hub_size = hub_file.size,
                   .hub_cid = hub_file.cid,
                   .hub_gcid = hub_file.gcid};
    for (const com_ptr<server_resource>& server : task_.store.resources()) {
        const auto add = [&](std::uint32_t kind) { command.add(get_reported_change(*server, kind)); };
        if (server->is_tried() && !server->is_valid()) {
            if (!server->is_origin()) add(change::not_valid);
            continue;
        }
        if (server->is_tried() && server->size() != hub_file.size && server->size() > insert_size_)
            add(change::other_size);
        if (server->marks() != 0) add(server->marks());
        if (server->is_tried() && std::ranges::count(sample_urls, server->text()) != 0)
            add(change::gave_samples);
    }
    if (!command.changes.empty()) hub().send_report_change_ex(std::move(command));
}

void res_gather::report_correction(std::uint32_t block, const std::vector<server_resource*>& servers) {
    cmd_report_correction command{
        .hub_cid = latest_.cid, .hub_size = latest_.size, .hub_gcid = latest_.gcid, .block = block};
    for (const server_resource* const server : servers) command.servers.push_back(get_reported_urls(*server));
    get_hub_factory().commands(hub_endpoint::main).send_report_correction(std::move(command));
}

} // namespace ferrant

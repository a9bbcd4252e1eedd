#include "download/tasks/engine/source_modules.h"

#include "download/tasks/content_ids/content_id_view.h"
#include "download/tasks/data_file/connect_info_for_p2p.h"
#include "download/tasks/engine/speed_limit_adapter.h"
#include "interfaces/servers/stat_object.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/zu_data.h"

namespace ferrant {

using plugin_support::STRING_EX;

struct source_modules::module {
    ITask::module_kind kind;
    guid service;
    std::int32_t first_resource_kind; // of the sources that belong to it
    bool wants_large_files;
};

namespace {

constexpr std::int32_t end_of_resource_kinds = 500;

resource_info_ex::totals totals_of(IPeerSubTask& part) {
    resource_info_ex::totals totals;
    return succeeded(part.GetByteTotals(&totals.received_bytes, &totals.second_bytes))
               ? totals
               : resource_info_ex::totals();
}

std::uint64_t large_file_size() {
    return std::uint64_t{1024} * static_cast<std::uint32_t>(plugin_support::module_setting.get_int(
                                     "p2sp_task", "enable_filesize", 100 * 1024));
}

} // namespace

void source_modules::bring_in(const hub_info& file, const connections& run) {
    static constexpr module modules[] = {{ITask::peer_module, SID_PeerModule, 100, false},
                                         {ITask::bt_module, SID_BtModule, 300, true},
                                         {ITask::emule_module, SID_EmuleModule, 400, true}};
    if (!file.gcid || parameters_.has_single_source()) return;
    for (const module& each : modules) {
        if (!parameters_.is_module_enabled[each.kind - ITask::peer_module] || part(each.kind)) continue;
        if (each.wants_large_files && file.file_size <= large_file_size()) continue;
        const com_ptr<IPeerSubTask> made = create(each, file, run);
        if (!made) continue;
        parts_[each.kind - ITask::peer_module] = made;
        if (each.kind == ITask::peer_module)
            made->SetQueryResult(run.task, static_cast<std::uint32_t>(file.resources.size()), &file.peers);
        made->SetSpeedLimit(ITask::download_limit, run.download_limit);
        made->SetSpeedLimit(ITask::upload_limit, parameters_.upload_limit
                                                     ? parameters_.upload_limit.get()
                                                     : create_speed_limit(ITask::upload_limit).get());
        made->Start();
        owner_.on_sub_task_created(*made); // last, because the client may close it
    }
}

com_ptr<IPeerSubTask> source_modules::create(const module& made, const hub_info& file,
                                             const connections& run) const {
    const auto service = plugin_support::query_service<IPeerModule>(made.service);
    if (!service) return nullptr;
    const auto channel =
        info_.channel.get()
            ? com_ptr<connect_info_for_p2p>::attach(new connect_info_for_p2p(*info_.channel.get()))
            : nullptr;
    const com_ptr<IDataInput> input = inputs_.for_peers();
    const retry_limits retries = parameters_.resources.get_retries(resource_setting::peer_class);
    const peer_download download{.cid = view_of(*file.cid),
                                 .gcid = view_of(*file.gcid),
                                 .size = file.file_size,
                                 .start = 0,
                                 .channel = channel.get(),
                                 .dispatcher = run.dispatcher,
                                 .output = run.output,
                                 .input_or_context = input.get(),
                                 .peer_value = parameters_.peer_value,
                                 .uses_issue_hub = !parameters_.uses_main_hub,
                                 .retry_count = retries.count,
                                 .retry_wait = retries.wait_seconds,
                                 .step_count = retries.step_count};
    com_ptr<IPeerSubTask> part;
    service->CreateForTask(&download, part.out());
    if (channel) channel->set_base(static_cast<std::int32_t>(info_.resources.size()));
    return part;
}

void source_modules::close(std::uint32_t kind) {
    if (kind == ITask::peer_module) last_statistics_ = peer_statistics();
    const com_ptr<IPeerSubTask> closed = std::exchange(parts_[kind - ITask::peer_module], nullptr);
    if (!closed) return;
    closed_totals_ += totals_of(*closed);
    closed->Stop();
    owner_.on_sub_task_closed(*closed);
}

void source_modules::close_all() {
    for (const std::uint32_t kind : {ITask::peer_module, ITask::bt_module, ITask::emule_module}) close(kind);
}

bool source_modules::is_active() const {
    return std::ranges::any_of(parts_, [](const auto& part) { return part && part->IsExhausted() != S_OK; });
}

void source_modules::remove_source(std::int32_t resource_kind, tagSTRING text) const {
    if (resource_kind < first_peer_kind || resource_kind >= end_of_resource_kinds) return;
    IPeerSubTask* const owner = part(resource_kind < 300   ? ITask::peer_module
                                     : resource_kind < 400 ? ITask::bt_module
                                                           : ITask::emule_module);
    if (owner) owner->RemoveResourceUrl(text);
}

resource_info_ex::totals source_modules::totals() const {
    resource_info_ex::totals sum = closed_totals_;
    for (const auto& part : parts_)
        if (part) sum += totals_of(*part);
    return sum;
}

task_statistics source_modules::statistics() const {
    task_statistics sum{};
    for (const auto& part : parts_) {
        task_statistics own{};
        if (!part || failed(part->GetDownloadedBytes(&own))) continue;
        for (std::size_t i = 0; i < std::size(sum.module_bytes); ++i)
            sum.module_bytes[i] += own.module_bytes[i];
    }
    return sum;
}

std::vector<pipe_info> source_modules::sources() const {
    std::vector<pipe_info> all;
    for (const auto& part : parts_) {
        std::uint32_t count = 0;
        if (part) part->GetResourceCount(&count);
        for (std::uint32_t index = 0; index < count; ++index)
            part->GetResourceInfo(index, &all.emplace_back());
    }
    return all;
}

source_statistics source_modules::peer_statistics() const {
    source_statistics statistics{};
    if (IPeerSubTask* const peers = part(ITask::peer_module))
        peers->GetSourceStatistics(&statistics);
    else
        statistics = last_statistics_;
    return statistics;
}

// The record has a value once the query has been answered.
std::int64_t source_modules::peer_record_value(std::string_view name) const {
    com_ptr<IZuData> record;
    if (const auto source = parts_[0].as<IStatObject>()) source->GetData(record.out());
    return record ? plugin_support::zu_data(record.get()).get_value(name, -1) : -1;
}

bool source_modules::has_hub_result() const {
    return peer_record_value("phub_query_result") != -1;
}

bool source_modules::has_tracker_result() const {
    return peer_record_value("tracker_query_result") != -1;
}

void source_modules::announce(const task_information& completed, const task_parameters& parameters) {
    if (parameters.finished_flag == task_parameters::finished_by_engine) return;
    const file_information& file = *completed.file_info_ptr();
    const std::string path = file.get_full_path();
    if (const auto service = plugin_support::query_service<IPeerModule>())
        service->OnTaskCompleted(view_of(completed.cid), view_of(completed.gcid), file.get_file_size(),
                                 STRING_EX(path), parameters.peer_value);
}

} // namespace ferrant

#include "download/tasks/sub_task/p2sp_sub_task.h"

#include "download/pipes/server_protocols.h"
#include "download/pipes/user_agents.h"
#include "download/tasks/engine/task_figures.h"
#include "download/tasks/sub_task/sub_task_reports.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"

namespace ferrant {
namespace {

using plugin_support::url_record;

// Stores the object with a reference for the caller. Returns E_FAIL if there is none.
template <class I>
HRESULT return_object(I* object, I** out) {
    *out = com_ptr<I>(object).detach();
    return object ? S_OK : E_FAIL;
}

// Returns null if the URL is not one that a server pipe can fetch.
com_ptr<server_resource> make_server(const server_source& source) {
    url_record url, referrer;
    if (!parse_url(source.url.view(), url) || !is_supported_server_protocol(url.protocol())) return nullptr;
    parse_url(source.referrer.view(), referrer);
    auto server = platform::make_object<server_resource>(url, referrer, false, source.values);
    server->options.user_agent =
        source.user_agent.length != 0 ? std::string(source.user_agent.view()) : get_listed_user_agent(0);
    server->SetLevel(source.level);
    server->SetUsePriority(source.use_priority);
    return server;
}

template <class Record>
Record copy_record(const std::intptr_t* values) {
    Record record;
    std::copy_n(values, record.size(), record.begin());
    return record;
}

} // namespace

CP2spSubTask::CP2spSubTask(std::shared_ptr<frame_gate> gate, std::shared_ptr<sub_task_parameters> parameters)
    : counted("CP2spSubTask"), gate_(std::move(gate)), parameters_(std::move(parameters)) {
    gate_->add(*this);
}

CP2spSubTask::~CP2spSubTask() {
    gate_->call([this] {
        gate_->remove(*this);
        on_gate_closed();
    });
}

void CP2spSubTask::on_gate_closed() {
    parameters_ = nullptr; // first, because a sink may call
    drop_run();
    servers_.clear();
}

void CP2spSubTask::drop_run() {
    const std::shared_ptr<p2sp_sub_task_imp> ended = std::move(run_);
    if (!ended) return;
    ended->stop();
    gate_->post([ended] {}); // it may be calling right now
}

void* CP2spSubTask::find_other_interface(const guid& id) {
    for (const guid& known : {ISubTask::iid, IP2spSubTask::iid, IP2spSubTask2::iid, IP2spSubTask3::iid})
        if (id == known) return static_cast<IP2spSubTask4*>(this);
    return nullptr;
}

// Runs the action, which returns an HRESULT or nothing, unless the plug-in is unloaded.
template <class Action>
HRESULT CP2spSubTask::call(const Action& action) {
    if (!parameters_) return E_FAIL;
    const com_ptr<IP2spSubTask4> alive(this); // a sink may release it
    return platform::catch_bad_alloc(action);
}

HRESULT CP2spSubTask::Start() {
    return call([&] {
        if (is_running()) return;
        drop_run();
        const auto run = run_ = std::make_shared<p2sp_sub_task_imp>(parameters_, *this, events_);
        run->start();
        for (const peer_record& peer : std::exchange(peers_, {})) run->add_peer(peer);
        for (const extended_peer_record& peer : std::exchange(extended_peers_, {})) run->add_peer(peer);
        run->servers().add(std::exchange(servers_, {}));
    });
}

HRESULT CP2spSubTask::Stop() {
    return call([&] {
        if (const auto run = run_) run->stop();
    });
}

HRESULT CP2spSubTask::SetActive(bool active) {
    return call([&] {
        if (std::exchange(parameters_->is_active, active) != active && run_) run_->peers().set_active(active);
    });
}

HRESULT CP2spSubTask::Advise(IUnknown* sink) {
    return events_.Advise(com_ptr(sink).as<IP2spSubTaskEvents>().get());
}

HRESULT CP2spSubTask::Unadvise(IUnknown* sink) {
    return events_.Unadvise(com_ptr(sink).as<IP2spSubTaskEvents>().get());
}

// What it is to fetch.

HRESULT CP2spSubTask::SetFileSize(std::uint64_t size) {
    return call([&] {
        if (size == 0) return S_FALSE;
        if (is_running()) return run_->set_file_size(size) ? S_OK : S_FALSE;
        if (parameters_->size != 0) return S_FALSE;
        parameters_->size = size;
        return S_OK;
    });
}

HRESULT CP2spSubTask::SetCid(tagSTRING cid) {
    const std::optional<content_id> given = read_content_id(cid);
    if (!given) return E_INVALIDARG;
    return call([&] {
        if (!parameters_->has_origin()) return;
        parameters_->cid = given;
        parameters_->gcid.reset();
        if (is_running()) run_->on_cid_changed();
    });
}

HRESULT CP2spSubTask::SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) {
    return call([&] {
        (kind == ITask::download_limit ? parameters_->download_limit : parameters_->upload_limit) = limit;
    });
}

HRESULT CP2spSubTask::SetResourceSetting(std::uint32_t protocol, const proxy_record* proxy) {
    return call([&] { return parameters_->resources.set_record(protocol, proxy); });
}

// Its servers.

HRESULT CP2spSubTask::AddServerResource(const server_source* source) {
    return AddServerResource2(source, 0, 0, 0);
}

HRESULT CP2spSubTask::AddServerResource2(const server_source* source, std::uint64_t media_start, std::int32_t,
                                         std::int32_t) {
    if (!source) return E_INVALIDARG;
    return call([&] {
        const com_ptr<server_resource> server = make_server(*source);
        if (!server) return E_FAIL;
        if (parameters_->mode == sub_task_parameters::flash_mode) server->media_start = media_start;
        if (is_running())
            run_->servers().add({server});
        else
            servers_.push_back(server);
        return S_OK;
    });
}

HRESULT CP2spSubTask::RemoveResourceUrl(tagSTRING url) {
    return call([&] {
        url_record parsed;
        parse_url(url.view(), parsed);
        const std::string text = parsed.to_normalized_string_no_user();
        std::erase_if(servers_, [&](const auto& server) { return server->text() == text; });
        if (const auto run = run_) {
            run->servers().remove(text);
            if (const com_ptr<IPeerSubTask> part = run->peers().part()) part->RemoveResourceUrl(url);
        }
    });
}

HRESULT CP2spSubTask::GetP2sSubTask(IP2sSubTask** sub_task) {
    return call([&] {
        return return_object<IP2sSubTask>(is_running() ? run_->servers().part() : nullptr, sub_task);
    });
}

HRESULT CP2spSubTask::GetOriginResource(IResource** origin) {
    return call([&] {
        return return_object<IResource>(is_running() ? run_->servers().store().origin_resource() : nullptr,
                                        origin);
    });
}

// Its peers.

HRESULT CP2spSubTask::EnablePeers(bool enabled) {
    return call([&] {
        parameters_->has_peers_enabled = enabled;
        if (const auto run = run_) enabled ? run->start_peers() : run->peers().close();
    });
}

HRESULT CP2spSubTask::AddPeer(const std::intptr_t* values) {
    return call([&] {
        const auto peer = copy_record<peer_record>(values);
        is_running() ? run_->add_peer(peer) : peers_.push_back(peer);
    });
}

HRESULT CP2spSubTask::AddPeerEx(const std::intptr_t* values) {
    return call([&] {
        const auto peer = copy_record<extended_peer_record>(values);
        is_running() ? run_->add_peer(peer) : extended_peers_.push_back(peer);
    });
}

HRESULT CP2spSubTask::GetPeerSubTask(IPeerSubTask** sub_task) {
    return call([&] { return return_object(run_ ? run_->peers().part() : nullptr, sub_task); });
}

HRESULT CP2spSubTask::GetDownloadedRanges(IRangesSetter* setter) {
    const range nothing(0, 0);
    return setter->SetRanges(1, &nothing);
}

// The hub.

HRESULT CP2spSubTask::InsertServer(tagSTRING cid, tagSTRING gcid, std::int32_t first_value,
                                   tagSTRING_ARRAY servers, tagSTRING suffix, std::int32_t second_value) {
    return call([&] {
        if (!is_running()) return E_UNEXPECTED;
        const std::optional<content_id> given_cid = read_content_id(cid), given_gcid = read_content_id(gcid);
        if (!given_cid || !given_gcid) return S_FALSE;
        server_insertion given{.cid = *given_cid,
                               .gcid = *given_gcid,
                               .first_value = first_value,
                               .suffix = std::string(suffix.view()),
                               .second_value = second_value};
        plugin_support::string_array_to_vector(servers, given.servers);
        insert_server(*parameters_, run_->servers().store(), run_->search(),
                      run_->peers().totals().received_bytes != 0, given);
        return S_OK;
    });
}

HRESULT CP2spSubTask::ReportResourceChanges(std::uint64_t size, tagSTRING cid, tagSTRING gcid,
                                            tagSTRING text) {
    return call([&] {
        if (is_running()) report_changes(*parameters_, run_->servers().store(), run_->search());
        if (const auto module = plugin_support::query_service<IPeerModule>())
            module->ReportResourceChanges(cid, gcid, size, text, parameters_->uses_issue_hub);
    });
}

HRESULT CP2spSubTask::SearchAuxiliary(std::uint8_t kind, tagSTRING text1, tagSTRING text2,
                                      const std::int32_t (&values)[3], bool flag) {
    return call([&] {
        if (!is_running()) return E_UNEXPECTED;
        const bool is_sent = run_->search().query_auxiliary({.kind = kind,
                                                             .text1 = std::string(text1.view()),
                                                             .text2 = std::string(text2.view()),
                                                             .values = {values[0], values[1], values[2]},
                                                             .flag = flag});
        return is_sent ? S_OK : E_FAIL;
    });
}

// Figures.

HRESULT CP2spSubTask::IsExhausted() {
    return call([&] { return !run_ || run_->is_exhausted() ? S_OK : S_FALSE; });
}

HRESULT CP2spSubTask::GetSpeed(std::uint32_t* download, std::uint32_t* upload) {
    return call([&] {
        *download = *upload = 0;
        if (!is_running()) return;
        if (IPeerSubTask* const part = run_->peers().part()) part->GetSpeed(download, upload);
        *download += static_cast<std::uint32_t>(run_->servers().speed());
    });
}

HRESULT CP2spSubTask::GetStatus(sub_task_status* status) {
    return call([&] {
        *status = run_ ? run_->get_status()
                       : sub_task_status{.state = sub_task_status::at_rest,
                                         .reserved2 = 1,
                                         .size = parameters_->size,
                                         .has_gcid = !parameters_->has_origin()};
    });
}

HRESULT CP2spSubTask::GetResourceCount(std::uint32_t* count) {
    return call([&] { *count = run_ ? run_->servers().info().size() + run_->peers().source_count() : 0; });
}

HRESULT CP2spSubTask::GetResourceInfo(std::uint32_t index, pipe_info* info) {
    return call([&] {
        if (!run_) return E_FAIL;
        const resource_info_ex& servers = run_->servers().info();
        if (index < servers.size()) {
            *info = to_pipe_info(servers.get(index));
            return S_OK;
        }
        IPeerSubTask* const part = run_->peers().part();
        return part ? part->GetResourceInfo(index - servers.size(), info) : E_FAIL;
    });
}

HRESULT CP2spSubTask::GetByteTotals(std::uint64_t* received, std::uint64_t* second) {
    return call([&] {
        const sub_task_status status = run_ ? run_->get_status() : sub_task_status();
        *received = status.received_bytes;
        *second = status.second_bytes;
    });
}

HRESULT CP2spSubTask::GetDownloadedBytes(task_statistics* bytes) {
    return call([&] {
        *bytes = {};
        if (!run_) return;
        if (IPeerSubTask* const part = run_->peers().part()) part->GetDownloadedBytes(bytes);
        const server_res_store& store = run_->servers().store();
        if (const server_resource* const origin = store.origin_resource())
            bytes->origin_bytes = origin->received_bytes();
        bytes->server_bytes = store.sum_figures().bytes;
    });
}

HRESULT CP2spSubTask::GetSourceStatistics(source_statistics* statistics) {
    return call([&] { *statistics = run_ ? run_->get_source_statistics() : source_statistics(); });
}

} // namespace ferrant

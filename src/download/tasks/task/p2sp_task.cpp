#include "download/tasks/task/p2sp_task.h"

#include "download/hub_protocol/url_info.h"
#include "download/pipes/server_res_store.h"
#include "download/tasks/data_file/data_file_manager.h"
#include "download/tasks/task/connect_info_factory.h"
#include "download/tasks/task/task_interfaces.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/temp_filename.h"
#include "plugin_support/host_access/zu_data.h"
#include "plugin_support/ranges/list_setters.h"

namespace ferrant {
namespace {

using platform::catch_bad_alloc;
using plugin_support::return_string;
using plugin_support::url_record;

// Returns an empty record for a text that is no URL.
url_record parsed(const std::string& text) {
    url_record url;
    parse_url(text, url);
    return url;
}

// Stores the object with a reference for the caller. Returns E_FAIL if there is none.
template <class I>
HRESULT return_object(com_ptr<I> object, I** out) {
    *out = object.detach();
    return *out ? S_OK : E_FAIL;
}

HRESULT return_id(const content_id& id, IStringSetter* setter) {
    return setter->Set(static_cast<std::uint32_t>(id.size()), reinterpret_cast<const char*>(id.data()));
}

void copy_name(const std::string& name, task_info& to) {
    const std::string cut = plugin_support::cut_file_name(name, sizeof to.name - 1);
    to.name_length = static_cast<std::uint32_t>(cut.size());
    std::copy_n(cut.c_str(), cut.size() + 1, to.name);
}

} // namespace

CP2spTask::CP2spTask(std::shared_ptr<frame_gate> gate, const task_request& request)
    : counted("CP2spTask"), gate_(std::move(gate)),
      parameters_(parsed(request.url), parsed(request.referrer)) {
    parameters_.task_text.set(request.task_text);
    parameters_.is_prev_download = request.kind == task_kind::pre_download;
    parameters_.is_continued_task = request.kind == task_kind::continued;
    parameters_.is_name_given = request.kind == task_kind::fresh && !request.name.empty();

    info_.channel = connect_info_factory::create();
    info_.url_text.set(parameters_.url_text.get());
    file_information& file = *info_.file_info_ptr();
    file.set_folder(request.folder);
    file.set_file_name(request.name.empty() ? url_info::file_name(parameters_.url.get()) : request.name);
    file.set_created(parameters_.is_continued_task);

    engine_.emplace(events_, info_, parameters_);
    gate_->add(*this);
}

CP2spTask::~CP2spTask() {
    gate_->call([this] {
        debug_assert(!engine_ || !engine_->is_active()); // a run holds a reference
        gate_->remove(*this);
        engine_.reset();
    });
}

void CP2spTask::on_gate_closed() {
    const exit_type type = engine_->shut_down();
    engine_.reset();
    control_.on_engine_gone(type);
}

void* CP2spTask::find_other_interface(const guid& id) {
    return find_task_interface(*this, id);
}

template <class Action>
HRESULT CP2spTask::on_frame(const Action& action) {
    return catch_bad_alloc([&] { return gate_->call(action); });
}

template <class Action>
HRESULT CP2spTask::with_engine(const Action& action) {
    return on_frame([&] { return engine_ ? catch_bad_alloc(action) : E_FAIL; });
}

// Runs.

HRESULT CP2spTask::Start() {
    return catch_bad_alloc([&] { return control_.start(); });
}

HRESULT CP2spTask::Stop() {
    return catch_bad_alloc([&] { return control_.stop(); });
}

HRESULT CP2spTask::StopAsync() {
    return catch_bad_alloc([&] { return control_.stop_async(); });
}

HRESULT CP2spTask::Restart() {
    return catch_bad_alloc([&] { return control_.restart(); });
}

HRESULT CP2spTask::Resume() {
    return catch_bad_alloc([&] { return control_.resume(); });
}

HRESULT CP2spTask::SetStartParams(tagSTRING task_text, tagSTRING folder, tagSTRING name,
                                  std::int32_t mode_value) {
    return catch_bad_alloc([&] {
        control_.set_start_params({.mode_value = mode_value,
                                   .file_name = std::string(name.view()),
                                   .folder = std::string(folder.view()),
                                   .task_text = std::string(task_text.view())});
    });
}

HRESULT CP2spTask::GetStopEvent(std::intptr_t* event) {
    *event = static_cast<std::intptr_t>(info_.stop_event.get());
    return S_OK;
}

std::int32_t CP2spTask::IsRunning() {
    return with_engine([&] { return engine_->is_active() ? S_OK : S_FALSE; }) == S_OK;
}

// Connections and sources.

HRESULT CP2spTask::SetConnectionLimits(std::uint32_t index, std::int32_t wait_seconds, std::int32_t count) {
    if (index > resource_setting::peer_class) return E_INVALIDARG;
    parameters_.resources.set_retries(static_cast<int>(index), count, wait_seconds);
    return S_OK;
}

HRESULT CP2spTask::SetProxy(std::uint32_t protocol, const proxy_record* proxy) {
    return catch_bad_alloc([&] { return parameters_.resources.set_record(protocol, proxy); });
}

HRESULT CP2spTask::SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) {
    return with_engine([&] { engine_->set_limiter(kind, limit); });
}

HRESULT CP2spTask::SetMode(std::int32_t mode) {
    return on_frame([&] {
        if (mode == correct_origin && engine_) engine_->queue_correction_url();
        // The bytes of a single mirror fit those of no other source.
        if (parameters_.mode == resource_mode::single_mirror) return;
        if (mode == all_sources && !parameters_.is_continued_task)
            parameters_.mode = resource_mode::all_sources;
        if (mode == origin_only) parameters_.mode = resource_mode::origin_only;
    });
}

HRESULT CP2spTask::SetModeValue(std::int32_t value, std::int32_t) {
    return on_frame([&] { parameters_.mode_value = value; });
}

HRESULT CP2spTask::SetConnectionBudget(std::int32_t budget) {
    return on_frame([&] { parameters_.connection_budget = static_cast<std::uint32_t>(budget); });
}

HRESULT CP2spTask::AddConnectionCount(std::uint32_t count) {
    return on_frame([&] { info_.add_connections(count, parameters_.connection_budget); });
}

HRESULT CP2spTask::SetDispatchMode(std::int32_t mode) {
    return with_engine([&] { engine_->set_dispatch_mode(mode); });
}

HRESULT CP2spTask::IsModeSupported(std::int32_t mode) {
    return mode == 0 || mode == dispatch_mode_play ? S_OK : S_FALSE;
}

HRESULT CP2spTask::SetResourcesFlag(std::uint32_t which, bool flag) {
    return with_engine([&] { engine_->set_resource_flag(which, flag); });
}

HRESULT CP2spTask::SetUserAgent(tagSTRING agent) {
    return on_frame([&] { parameters_.user_agent = agent.view(); });
}

HRESULT CP2spTask::SetCookie(tagSTRING cookie) {
    return with_engine([&] { engine_->get_origin_resource().options.cookie = cookie.view(); });
}

HRESULT CP2spTask::SetIfModifiedSince(tagSTRING time) {
    return with_engine([&] { engine_->get_origin_resource().options.if_modified_since = time.view(); });
}

HRESULT CP2spTask::GetLastModified(IStringSetter* time) {
    return with_engine([&] { return return_string(engine_->get_origin_resource().last_modified(), time); });
}

HRESULT CP2spTask::GetOriginUrl(IStringSetter* url, IStringSetter*) {
    return catch_bad_alloc([&] { return return_string(info_.url_text.get(), url); });
}

// The file and its name.

HRESULT CP2spTask::GetFilePath(IStringSetter* path) {
    return catch_bad_alloc([&] { return return_string(info_.file_info_ptr()->get_full_path(), path); });
}

HRESULT CP2spTask::SetNamingPolicy(std::int32_t policy) {
    return on_frame([&] { parameters_.naming_policy = policy; });
}

HRESULT CP2spTask::GetNamingPolicy(std::int32_t* policy) {
    return on_frame([&] { *policy = parameters_.naming_policy; });
}

HRESULT CP2spTask::SetNameFromSources(std::int32_t enabled) {
    return on_frame([&] { parameters_.name_from_sources = enabled == 1; });
}

HRESULT CP2spTask::SetForcedName(tagSTRING name) {
    return with_engine([&] { engine_->get_file_manager().set_name(std::string(name.view())); });
}

HRESULT CP2spTask::GetForcedName(IStringSetter* name) {
    return with_engine([&] { return return_string(engine_->get_file_manager().get_name(), name); });
}

HRESULT CP2spTask::SetAlternativeName(tagSTRING name) {
    return with_engine([&] { engine_->get_file_manager().set_alt_name(std::string(name.view())); });
}

HRESULT CP2spTask::GetAlternativeName(IStringSetter* name) {
    return with_engine([&] { return return_string(engine_->get_file_manager().get_alt_name(), name); });
}

HRESULT CP2spTask::GetCid(IStringSetter* cid) {
    return on_frame([&] {
        if (info_.is_tcid_ok) return return_id(info_.cid, cid);
        if (engine_) engine_->request_cid();
        return E_FAIL;
    });
}

HRESULT CP2spTask::GetGcid(IStringSetter* gcid) {
    return on_frame([&] { return info_.is_gcid_ok ? return_id(info_.gcid, gcid) : E_FAIL; });
}

HRESULT CP2spTask::GetDownloadedRanges(IRangesSetter* setter) {
    return catch_bad_alloc([&] {
        const range_queue received = info_.file_info_ptr()->get_received();
        const tagRANGE_ARRAY array = plugin_support::range_queue_to_array(received);
        return setter->SetRanges(array.count, array.items);
    });
}

// The hub and the reports.

HRESULT CP2spTask::SetCidSearch(tagSTRING cid, std::uint64_t size) {
    run_sources::known_file file{.size = size};
    if (cid.length != sizeof file.cid) return E_INVALIDARG;
    std::copy_n(cid.data, cid.length, file.cid.begin());
    return with_engine([&] {
        if (!std::exchange(is_cid_search_set_, true) && !events_.has_restarted())
            engine_->set_cid_search(file);
    });
}

HRESULT CP2spTask::SetQueryValue(std::int32_t value) {
    return on_frame([&] { parameters_.query_value = value; });
}

HRESULT CP2spTask::SetPeerValue(std::int32_t value) {
    return on_frame([&] {
        parameters_.peer_value = value;
        parameters_.uses_main_hub = value == 0;
    });
}

HRESULT CP2spTask::SetFinishedFlag(std::int32_t flag) {
    return on_frame([&] { parameters_.finished_flag = flag; });
}

HRESULT CP2spTask::SetReportValue(std::int32_t value) {
    parameters_.report_value.set(value);
    return S_OK;
}

HRESULT CP2spTask::GetReportValue(std::int32_t* value) {
    *value = parameters_.report_value.get();
    return S_OK;
}

HRESULT CP2spTask::SetReportText(tagSTRING text) {
    return catch_bad_alloc([&] { parameters_.report_text.set(std::string(text.view())); });
}

HRESULT CP2spTask::SetDataFileByte(std::int32_t value) {
    return with_engine([&] {
        data_file_manager& files = engine_->get_file_manager();
        files.record().data_file_byte = static_cast<std::uint8_t>(value);
        files.save();
    });
}

HRESULT CP2spTask::SetTaskText(tagSTRING text) {
    if (text.length == 0) return S_OK;
    return with_engine([&] { engine_->set_text(std::string(text.view())); });
}

HRESULT CP2spTask::GetTaskText(IStringSetter* text) {
    return with_engine([&] { return return_string(engine_->get_text(), text); });
}

HRESULT CP2spTask::GetHubFlag(std::uint8_t* flag) {
    *flag = info_.hub_flag.get();
    return S_OK;
}

HRESULT CP2spTask::GetHubExtension(IStringSetter* extension) {
    return on_frame([&] { return return_string(info_.hub_file_extension, extension); });
}

// Figures.

HRESULT CP2spTask::GetTaskInfo(task_info* info) {
    return on_frame([&] {
        const file_information& file = *info_.file_info_ptr();
        const resource_info_ex::totals totals =
            engine_ ? engine_->get_byte_totals() : info_.resources.get_totals();
        const std::uint32_t connections =
            info_.connection_count < info->connection_limit ? info_.connection_count : 0;
        *info = {
            .state = static_cast<std::int32_t>(info_.state.load()),
            .is_data_started = info_.is_data_started,
            .supports_ranges = !info_.is_data_started || info_.origin_supports_ranges,
            .connection_count = std::min(connections, parameters_.connection_budget),
            .connection_limit = info->connection_limit,
            .server_count = engine_ ? static_cast<std::uint32_t>(engine_->get_store().resources().size()) : 0,
            .file_size = file.get_file_size(),
            .received_bytes = totals.received_bytes,
            .downloaded_bytes = file.received_length(),
            .is_file_created = file.is_created(),
            .has_cid = info_.is_tcid_ok,
            .second_bytes = totals.second_bytes,
        };
        copy_name(file.get_file_name(), *info);
    });
}

HRESULT CP2spTask::GetResultCode(std::int32_t* code) {
    return on_frame([&] { *code = info_.error.failure_code(); });
}

HRESULT CP2spTask::GetOriginBytes(std::uint64_t* bytes) {
    return on_frame([&] { *bytes = info_.origin_bytes; });
}

HRESULT CP2spTask::GetDispatchValue(std::int32_t* speed) {
    return on_frame([&] { *speed = engine_ ? engine_->get_download_speed() : 0; });
}

HRESULT CP2spTask::GetStatistics(task_statistics* statistics) {
    return with_engine([&] { *statistics = engine_->get_statistics(); });
}

HRESULT CP2spTask::GetSourceStatistics(source_statistics* statistics) {
    return with_engine([&] { *statistics = engine_->get_source_statistics(); });
}

HRESULT CP2spTask::GetOriginStatus(std::int32_t* status) {
    return with_engine([&] { *status = engine_->get_origin_status(); });
}

HRESULT CP2spTask::GetSearchStatus(std::int32_t* status, std::int32_t* source_count) {
    return with_engine([&] {
        const auto search = engine_->get_search_status();
        *status = search.status;
        *source_count = search.source_count;
    });
}

HRESULT CP2spTask::LockPipeInfo(std::uint32_t* count) {
    return with_engine([&] {
        const plugin_support::scoped_lock guard(lock_);
        pipe_snapshot_ = engine_->get_pipe_info();
        *count = static_cast<std::uint32_t>(pipe_snapshot_.size());
    });
}

HRESULT CP2spTask::GetPipeInfo(std::uint32_t index, pipe_info* entry) {
    const plugin_support::scoped_lock guard(lock_);
    if (index >= pipe_snapshot_.size()) return E_FAIL;
    *entry = pipe_snapshot_[index];
    return S_OK;
}

HRESULT CP2spTask::ReadConnectRecords(char* buffer, std::uint32_t size, std::uint32_t* used,
                                      std::int32_t* flag) {
    IConnectInfo* const log = info_.channel.get();
    return log ? log->TakeLines(buffer, size, used, flag) : E_FAIL;
}

HRESULT CP2spTask::GetName(IStringSetter* name) {
    return return_string("p2sp_task", name);
}

HRESULT CP2spTask::GetData(IZuData** record) {
    return on_frame([&] {
        plugin_support::zu_data data;
        data.set_name("p2sp_dcdn_stat");
        data.set_value("dcdn_down_bytes", engine_ ? static_cast<std::int64_t>(engine_->get_dcdn_bytes()) : 0);
        return return_object<IZuData>(data.get(), record);
    });
}

// Parts.

HRESULT CP2spTask::EnableModule(std::uint32_t kind, bool enabled) {
    return with_engine([&] { engine_->set_module_enabled(kind, enabled); });
}

HRESULT CP2spTask::GetPeerModuleObject(void** module) {
    return with_engine(
        [&] { return return_object(engine_->get_peer_module(), reinterpret_cast<IPeerSubTask**>(module)); });
}

HRESULT CP2spTask::GetP2sSubTask(void** sub_task) {
    return with_engine(
        [&] { return return_object(engine_->get_sub_task(), reinterpret_cast<IP2sSubTask**>(sub_task)); });
}

HRESULT CP2spTask::GetConnectInfo(IConnectInfo** log) {
    return return_object<IConnectInfo>(info_.channel.get(), log);
}

HRESULT CP2spTask::GetDataInput(IDataInput** input, std::int32_t kind) {
    return with_engine([&] {
        return return_object(kind == peer_input ? engine_->get_data_input() : engine_->get_client_input(),
                             input);
    });
}

HRESULT CP2spTask::GetDataOutput(IDataOutput** output, std::int32_t flag) {
    if (flag != 0) return S_OK;
    return with_engine([&] { return return_object(engine_->get_data_output(), output); });
}

HRESULT CP2spTask::GetOriginResource(IResource** origin) {
    if (!origin) return E_FAIL;
    return with_engine([&] { return return_object<IResource>(&engine_->get_origin_resource(), origin); });
}

HRESULT CP2spTask::GetDispatcherBridge(IDispatcherBridge** bridge) {
    return with_engine([&] { return return_object(engine_->get_dispatcher(), bridge); });
}

} // namespace ferrant

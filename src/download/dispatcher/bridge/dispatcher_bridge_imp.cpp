#include "download/dispatcher/bridge/dispatcher_bridge_imp.h"

#include "download/dispatcher/global/global_dispatcher.h"
#include "download/dispatcher/normal/normal_dispatcher_imp.h"
#include "download/dispatcher/progressive/single_progressive_dispatcher.h"
#include "platform/debug_text.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/framework_client/frame_thread.h"
#include "plugin_support/ranges/list_setters.h"

#include <set>
#include <span>

namespace wendle {
namespace {

using plugin_support::range_queue;

enum timer : std::uint32_t { dispatch_timer };

constexpr std::int32_t normal_weight = 20;
constexpr std::int32_t small_file_weight = 30;
constexpr std::uint8_t middle_link_rank = 50;
constexpr std::uint8_t no_link_rank = 255;

std::set<dispatcher_bridge_imp*> running_bridges;

std::int32_t task_type_of(ITaskInfoForDispatcher& task_info) {
    std::int32_t type = ORDINARY_TASK;
    task_info.GetTaskType(&type);
    return type;
}

HRESULT return_count(std::size_t count, std::uint32_t* out) {
    if (!out) return E_POINTER;
    *out = static_cast<std::uint32_t>(count);
    return S_OK;
}

} // namespace

dispatcher_bridge_imp::dispatcher_bridge_imp(IErrorCorrect* error_correct,
                                             IPriorityRangesGetter* priority_ranges,
                                             IUndownloadRangesGetter* undownload_ranges,
                                             ITaskInfoForDispatcher& task_info)
    : error_correct_(error_correct), priority_ranges_(priority_ranges), undownload_ranges_(undownload_ranges),
      task_type_(task_type_of(task_info)), statistics_(task_info),
      guard_([this] { current_dispatcher()->dispatch_pass(); }, [this] { connect_step(); }) {
    if (failed(set_timer(dispatch_timer, dispatch_config::instance().dispatch_period, true)))
        platform::write_debug_text("dispatcher: a task has no timer, so its failed pipes are not retried");
    running_bridges.insert(this);
    global_dispatcher::instance().add_task(this);
}

dispatcher_bridge_imp::~dispatcher_bridge_imp() {
    stop();
    wrappers_.keep_only(nullptr); // while all that a call back may use still exists
    platform::catch_bad_alloc([this] { statistics_.send(settings_.link_rank); });
}

void dispatcher_bridge_imp::stop_all() {
    while (!running_bridges.empty()) (*running_bridges.begin())->stop();
}

void dispatcher_bridge_imp::stop() {
    if (running_bridges.erase(this) == 0) return;
    global_dispatcher::instance().remove_task(this);
    kill_timers();
}

void* dispatcher_bridge_imp::find_other_interface(const guid& id) {
    return id == IRixControl::iid ? static_cast<IRixControl*>(this) : nullptr;
}

template <class Action>
HRESULT dispatcher_bridge_imp::keeping_alive(Action action) {
    const com_ptr<IDispatcherBridge> self(this);
    return platform::catch_bad_alloc(action);
}

// Resources and pipes

HRESULT dispatcher_bridge_imp::AddResource(IResource* resource) {
    if (!resource) return E_POINTER;
    return keeping_alive([&] {
        wrappers_.add_resource(resource);
        if (resource->IsReady()) guard_.run_connect_step();
    });
}

HRESULT dispatcher_bridge_imp::AddResources(std::uint32_t count, IResource* const* resources) {
    if (count == 0) return S_OK;
    if (!resources || std::count(resources, resources + count, nullptr) > 0) return E_POINTER;
    return keeping_alive([&] {
        for (IResource* resource : std::span(resources, count)) wrappers_.add_resource(resource);
        guard_.run_connect_step();
    });
}

HRESULT dispatcher_bridge_imp::AbandonResource(IResource* resource) {
    return keeping_alive([&] { wrappers_.abandon_resource(resource); });
}

HRESULT dispatcher_bridge_imp::RemoveResource(IResource* resource) {
    return keeping_alive([&] { wrappers_.remove_resource(resource); });
}

HRESULT dispatcher_bridge_imp::AbandonOtherResources(IResource* kept) {
    return keeping_alive([&] { wrappers_.abandon_others(kept); });
}

HRESULT dispatcher_bridge_imp::KeepOnlyResource(IResource* kept) {
    return keeping_alive([&] { wrappers_.keep_only(kept); });
}

HRESULT dispatcher_bridge_imp::AddPipe(IDataPipe* pipe) {
    if (!pipe) return E_POINTER;
    return keeping_alive([&] { return wrappers_.add_pipe(pipe, false) ? S_OK : E_FAIL; });
}

HRESULT dispatcher_bridge_imp::AddConnectedPipe(IDataPipe* pipe) {
    if (!pipe) return E_POINTER;
    if (plugin_support::module_frame && !global_dispatcher::instance().has_room_for_peer()) return S_FALSE;
    return keeping_alive([&] { return wrappers_.add_pipe(pipe, true) ? S_OK : E_FAIL; });
}

HRESULT dispatcher_bridge_imp::RemovePipe(IDataPipe* pipe) {
    return keeping_alive([&] { wrappers_.remove_pipe(pipe); });
}

HRESULT dispatcher_bridge_imp::DetachPipe(IDataPipe* pipe) {
    return keeping_alive([&] { wrappers_.detach_pipe(pipe); });
}

// Queries

HRESULT dispatcher_bridge_imp::NeedMoreResources() {
    return connect_dispatch_.needs_more_resources() ? S_OK : S_FALSE;
}

HRESULT dispatcher_bridge_imp::GetDownloadSpeed(std::int32_t* bytes_per_second) {
    if (!bytes_per_second) return E_POINTER;
    *bytes_per_second = std::max(current_speed(), 0);
    return current_speed() == unknown_speed ? E_FAIL : S_OK;
}

HRESULT dispatcher_bridge_imp::GetResourceCount(std::uint32_t* count) {
    return return_count(wrappers_.resource_count(), count);
}

HRESULT dispatcher_bridge_imp::GetPipeCount(std::uint32_t* count) {
    return return_count(wrappers_.pipe_count(), count);
}

HRESULT dispatcher_bridge_imp::GetResourcePipeCount(IResource* resource, std::uint32_t* count) {
    return return_count(wrappers_.resource_pipe_count(resource), count);
}

HRESULT dispatcher_bridge_imp::GetResources(IResourcesSetter* setter) {
    if (!setter) return E_POINTER;
    return keeping_alive([&] {
        const resource_wrappers wrappers = wrappers_.all_resource_wrappers();
        std::vector<resource_handle> handles;
        for (const auto& wrapper : wrappers)
            handles.push_back(reinterpret_cast<resource_handle>(&wrapper->resource()));
        const tagRESOURCE_ARRAY list = plugin_support::resource_vector_to_array(handles);
        return setter->SetResources(list.count, list.items);
    });
}

HRESULT dispatcher_bridge_imp::GetPipes(IDataPipesSetter* setter) {
    if (!setter) return E_POINTER;
    return keeping_alive([&] {
        const pipe_wrappers wrappers = wrappers_.all_pipe_wrappers();
        std::vector<IDataPipe*> pipes;
        for (const auto& wrapper : wrappers) pipes.push_back(&wrapper->pipe());
        return setter->SetPipes(static_cast<std::uint32_t>(pipes.size()),
                                pipes.empty() ? nullptr : pipes.data());
    });
}

pipe_wrappers dispatcher_bridge_imp::get_due_pipes() {
    pipe_wrappers due = wrappers_.all_pipe_wrappers();
    std::erase_if(due, [](const auto& pipe) { return !pipe->is_due(); });
    for (const auto& pipe : due) {
        pipe->update_speeds();
        pipe->compute_score();
    }
    return due;
}

pipe_wrappers dispatcher_bridge_imp::get_reservable_pipes() const {
    const bool counts_on_peers =
        task_type_ != ORDINARY_TASK || (dispatch_enabled_ && settings_.link_rank >= middle_link_rank);
    return counts_on_peers && file_size_ != 0 ? connected_peers(*this) : pipe_wrappers();
}

std::int32_t dispatcher_bridge_imp::task_weight() const {
    const auto small_file_size = static_cast<std::uint64_t>(dispatch_config::instance().small_file_size);
    const bool is_small = task_type_ == ORDINARY_TASK && file_size_ != 0 && file_size_ <= small_file_size;
    return is_small ? small_file_weight : normal_weight;
}

// Settings

HRESULT dispatcher_bridge_imp::SetOriginRetry(std::int32_t count, std::int32_t wait_seconds) {
    settings_.retry = {count, wait_seconds};
    return S_OK;
}

HRESULT dispatcher_bridge_imp::SetOriginThreadCount(std::int32_t count) {
    settings_.origin_thread_count = count;
    return S_OK;
}

HRESULT dispatcher_bridge_imp::SetOptionFlag(std::int32_t is_pre_download) {
    settings_.option_flag = is_pre_download != 0;
    return S_OK;
}

HRESULT dispatcher_bridge_imp::SetDispatchParam(std::uint32_t block_size) {
    settings_.dispatch_param = block_size;
    return S_OK;
}

HRESULT dispatcher_bridge_imp::SetTaskLinkRank(std::uint8_t rank) {
    settings_.link_rank = rank;
    return S_OK;
}

HRESULT dispatcher_bridge_imp::SetOptionValue(std::int32_t value) {
    settings_.option_value = value;
    return S_OK;
}

HRESULT dispatcher_bridge_imp::SetDispatchMode(std::int32_t mode, std::int32_t enable) {
    const bool is_enabled = enable != 0;
    const std::int32_t new_mode = is_enabled ? mode : 0;
    if (new_mode == play_mode) statistics_.cancel_report();
    if (new_mode == dispatch_mode_ && is_enabled == dispatch_enabled_) return S_OK;
    dispatch_mode_ = new_mode;
    dispatch_enabled_ = is_enabled;
    active_ = nullptr;
    return platform::catch_bad_alloc([&] { dispatch_pass(); });
}

// Passes and connect steps

HRESULT dispatcher_bridge_imp::DispatchRanges(std::uint32_t count, const plugin_support::range* ranges) {
    if (count > 0 && !ranges) return E_POINTER;
    return platform::catch_bad_alloc(
        [&] { dispatch_ranges(plugin_support::range_list(ranges, ranges + count)); });
}

void dispatcher_bridge_imp::dispatch_ranges(const range_queue& ranges) {
    const com_ptr<IDispatcherBridge> self(this);
    guard_.run_pass([&] { current_dispatcher()->dispatch_ranges(ranges); });
}

void dispatcher_bridge_imp::dispatch_pass() {
    const com_ptr<IDispatcherBridge> self(this);
    guard_.run_pass([&] {
        current_dispatcher()->dispatch_pass();
        guard_.run_connect_step();
    });
}

void dispatcher_bridge_imp::on_read_finished(data_pipe_wrapper& pipe) {
    const com_ptr<IDispatcherBridge> self(this);
    guard_.run_pass([&] { current_dispatcher()->on_read_finished(pipe); });
}

HRESULT dispatcher_bridge_imp::ProgressiveCommand(std::uint64_t play_position) {
    return platform::catch_bad_alloc([&] { set_play_position(play_position); });
}

void dispatcher_bridge_imp::set_play_position(std::uint64_t position) {
    if (dispatch_mode_ != play_mode) return;
    const com_ptr<IDispatcherBridge> self(this);
    guard_.run_pass([&] { current_dispatcher()->set_play_position(position); });
}

HRESULT dispatcher_bridge_imp::SetBtSeedInfo(const bt_seed_info* seed, std::int32_t) {
    if (!seed || (seed->file_count != 0 && !seed->files)) return E_POINTER;
    if (task_type_ != BT_TASK || !bt_files_.files.empty()) return E_UNEXPECTED;
    return platform::catch_bad_alloc([&] {
        plugin_support::range_list files;
        std::uint64_t end = 0;
        for (const bt_seed_file& file : std::span(seed->files, seed->file_count)) {
            if (file.length >= plugin_support::range::open - end) return E_INVALIDARG;
            files.emplace_back(end, file.length);
            end += file.length;
        }
        bt_files_.files = std::move(files);
        return S_OK;
    });
}

HRESULT dispatcher_bridge_imp::SetBtFilePriorities(std::uint32_t count, const std::uint32_t* files) {
    if (count != 0 && !files) return E_POINTER;
    if (task_type_ != BT_TASK) return E_UNEXPECTED;
    return platform::catch_bad_alloc([&] {
        bt_files_.priorities.assign(files, files + count);
        if (dispatch_mode_ == play_mode) dispatch_pass();
    });
}

void dispatcher_bridge_imp::on_timeout(std::uint32_t) {
    platform::catch_bad_alloc([&] { dispatch_pass(); }); // the next period tries again
}

std::shared_ptr<dispatcher> dispatcher_bridge_imp::current_dispatcher() {
    debug_assert(guard_.is_running() && plugin_support::in_frame_thread());
    refresh_undownloaded();
    for (const auto& pipe : wrappers_.all_pipe_wrappers()) pipe->reload_ranges(file_size_);
    const dispatcher_kind wanted = choose_kind();
    if (!active_ || active_kind_ != wanted) active_ = make_dispatcher(wanted);
    active_kind_ = wanted;
    return active_;
}

dispatcher_bridge_imp::dispatcher_kind dispatcher_bridge_imp::choose_kind() const {
    if (dispatch_mode_ == play_mode)
        return bt_files_.files.empty() ? dispatcher_kind::progressive : dispatcher_kind::bt_progressive;
    const std::uint8_t rank = settings_.link_rank;
    const bool expects_partial_sources =
        task_type_ != ORDINARY_TASK || (dispatch_enabled_ && rank > middle_link_rank && rank != no_link_rank);
    return expects_partial_sources ? dispatcher_kind::normal_for_peers : dispatcher_kind::normal;
}

std::shared_ptr<dispatcher> dispatcher_bridge_imp::make_dispatcher(dispatcher_kind kind) {
    switch (kind) {
    case dispatcher_kind::normal: return make_normal_dispatcher<normal_dispatcher_imp2>();
    case dispatcher_kind::normal_for_peers: return make_normal_dispatcher<normal_dispatcher_imp>();
    case dispatcher_kind::progressive:
        return std::make_shared<single_progressive_dispatcher>(error_correct_.get(), undownload_ranges_.get(),
                                                               wrappers_);
    case dispatcher_kind::bt_progressive: break;
    }
    return std::make_shared<bt_progressive_dispatcher>(error_correct_.get(), undownload_ranges_.get(),
                                                       wrappers_, bt_files_);
}

template <class Normal>
std::shared_ptr<dispatcher> dispatcher_bridge_imp::make_normal_dispatcher() {
    return std::make_shared<Normal>(error_correct_.get(), priority_ranges_.get(), undownload_ranges_.get(),
                                    wrappers_, dispatch_enabled_);
}

void dispatcher_bridge_imp::connect_step() {
    debug_assert(guard_.is_running() && plugin_support::in_frame_thread());
    refresh_undownloaded();
    connect_dispatch_.step(undownloaded_.total_length(), file_size_ != 0);
}

void dispatcher_bridge_imp::refresh_undownloaded() {
    range_queue missing;
    plugin_support::CRangesSetter setter(&missing);
    file_size_ = 0;
    undownload_ranges_->GetUndownloadRanges(&setter, &file_size_);
    end_at_file_size(missing, file_size_);
    undownloaded_ = stable_range_queue(std::move(missing));
    if (file_size_ == 0) return;
    speed_.update(undownloaded_.total_length());
    speed_.refresh();
}

} // namespace wendle

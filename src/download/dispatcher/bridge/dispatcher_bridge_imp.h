#pragma once

#include "download/dispatcher/bridge/normal_connect_dispatch.h"
#include "download/dispatcher/bridge/pass_guard.h"
#include "download/dispatcher/bridge/stable_range_queue.h"
#include "download/dispatcher/bridge/task_settings.h"
#include "download/dispatcher/progressive/bt_progressive_dispatcher.h"
#include "download/dispatcher/speed/down_speed_calculator.h"
#include "download/dispatcher/statistics/task_statistics.h"
#include "download/dispatcher/task_dispatcher.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"
#include "interfaces/dispatcher/error_correct.h"
#include "interfaces/dispatcher/priority_ranges_getter.h"
#include "interfaces/dispatcher/rix_control.h"
#include "interfaces/dispatcher/task_info_for_dispatcher.h"
#include "interfaces/dispatcher/undownload_ranges_getter.h"
#include "plugin_support/framework_client/timeout_handler.h"

namespace wendle {

// All that the dispatcher keeps for one task. It runs a dispatch pass when a pipe asks for work, a connect
// step when it is given a resource, and both on its timer. Frame thread only.
//
// The task engine may call it, and release it for the last time, from inside any call that it makes to a pipe
// or a resource. So every entry that makes such a call holds a reference until it returns.
class dispatcher_bridge_imp final : public platform::com_object<IDispatcherBridge, IRixControl2>,
                                    public task_dispatcher,
                                    dispatcher,
                                    plugin_support::timeout_handler {
public:
    dispatcher_bridge_imp(IErrorCorrect* error_correct, IPriorityRangesGetter* priority_ranges,
                          IUndownloadRangesGetter* undownload_ranges, ITaskInfoForDispatcher& task_info);

    // Takes every bridge off its timer and out of the global dispatcher, because clients may hold theirs
    // beyond the plug-in's Unload.
    static void stop_all();

    HRESULT AddResource(IResource* resource) override;
    HRESULT AddResources(std::uint32_t count, IResource* const* resources) override;
    HRESULT AbandonResource(IResource* resource) override;
    HRESULT RemoveResource(IResource* resource) override;
    HRESULT AbandonOtherResources(IResource* kept) override;
    HRESULT KeepOnlyResource(IResource* kept) override;
    HRESULT NeedMoreResources() override;
    HRESULT SetOriginRetry(std::int32_t count, std::int32_t wait_seconds) override;
    HRESULT SetOriginThreadCount(std::int32_t count) override;
    HRESULT SetDispatchMode(std::int32_t mode, std::int32_t enable) override;
    HRESULT AddPipe(IDataPipe* pipe) override;
    HRESULT AddConnectedPipe(IDataPipe* pipe) override;
    HRESULT RemovePipe(IDataPipe* pipe) override;
    HRESULT DetachPipe(IDataPipe* pipe) override;
    HRESULT GetDownloadSpeed(std::int32_t* bytes_per_second) override;
    HRESULT GetResourceCount(std::uint32_t* count) override;
    HRESULT GetResources(IResourcesSetter* setter) override;
    HRESULT GetPipeCount(std::uint32_t* count) override;
    HRESULT GetPipes(IDataPipesSetter* setter) override;
    HRESULT GetResourcePipeCount(IResource* resource, std::uint32_t* count) override;
    HRESULT SetOptionFlag(std::int32_t is_pre_download) override;
    HRESULT SetDispatchParam(std::uint32_t block_size) override;
    HRESULT SetTaskLinkRank(std::uint8_t rank) override;
    HRESULT DispatchRanges(std::uint32_t count, const plugin_support::range* ranges) override;
    HRESULT SetOptionValue(std::int32_t value) override;

    HRESULT ProgressiveCommand(std::uint64_t play_position) override;
    HRESULT SetControlValue(std::int32_t) override { return S_OK; }
    HRESULT ReportStatistics() override { return S_OK; }
    HRESULT SetBtSeedInfo(const bt_seed_info* seed, std::int32_t value) override;
    HRESULT SetBtFilePriorities(std::uint32_t count, const std::uint32_t* files) override;

    std::size_t pipe_count() const override { return wrappers_.pipe_count(); }
    pipe_wrappers list_pipes() const override { return wrappers_.all_pipe_wrappers(); }
    pipe_wrappers get_due_pipes() override;
    pipe_wrappers get_reservable_pipes() const override;
    std::int32_t task_weight() const override;
    std::int32_t current_speed() const override { return speed_.current_speed(); }
    std::int32_t average_speed() const override { return speed_.average_speed(); }
    std::int32_t latest_period_speed() const override { return speed_.latest_period_speed(); }
    std::int32_t previous_period_speed() const override { return speed_.previous_period_speed(); }
    std::int32_t average_speed_since_reset() const override { return speed_.average_speed_since_reset(); }
    void set_speed_limit(std::int32_t limit) override { settings_.speed_limit = limit; }
    void run_pass() override { dispatch_pass(); }

private:
    static constexpr std::int32_t play_mode = 1; // any other is high speed
    enum class dispatcher_kind {
        normal,
        normal_for_peers, // for a task that is likely to have many sources with parts of the file
        progressive,
        bt_progressive,
    };

    ~dispatcher_bridge_imp() override;
    void stop();
    void* find_other_interface(const guid& id) override;

    // Each goes through the pass guard.
    void dispatch_ranges(const plugin_support::range_queue& ranges) override;
    void dispatch_pass() override; // and a connect step
    void on_read_finished(data_pipe_wrapper& pipe) override;
    void set_play_position(std::uint64_t position) override;
    void on_timeout(std::uint32_t timer_id) override;

    // Runs the body of a COM method with a reference to the bridge.
    template <class Action>
    HRESULT keeping_alive(Action action);
    // Returns the active range dispatcher, after bringing all that it reads up to date. A change of mode
    // replaces it, but not under the caller.
    std::shared_ptr<dispatcher> current_dispatcher();
    dispatcher_kind choose_kind() const;
    std::shared_ptr<dispatcher> make_dispatcher(dispatcher_kind kind);
    template <class Normal>
    std::shared_ptr<dispatcher> make_normal_dispatcher();
    void connect_step();
    void refresh_undownloaded();

    const com_ptr<IErrorCorrect> error_correct_;
    const com_ptr<IPriorityRangesGetter> priority_ranges_;
    const com_ptr<IUndownloadRangesGetter> undownload_ranges_;
    const std::int32_t task_type_;

    task_settings settings_;
    bt_file_list bt_files_;
    std::int32_t dispatch_mode_ = 0;
    bool dispatch_enabled_ = true;

    stable_range_queue undownloaded_;
    std::uint64_t file_size_ = 0; // 0 while it is unknown
    down_speed_calculator speed_;

    task_statistics statistics_;
    wrapper_manager wrappers_{*this, settings_, statistics_};
    normal_connect_dispatch connect_dispatch_{wrappers_};
    std::shared_ptr<dispatcher> active_; // made on first use
    dispatcher_kind active_kind_ = dispatcher_kind::normal;
    pass_guard guard_;
};

} // namespace wendle

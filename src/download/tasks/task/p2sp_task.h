/*
 * Puts a download engine behind one counted object with a broad set of COM interfaces. Starting,
 * stopping and resuming are up to control_, which keeps the run state under its own lock and hands
 * the work to the frame thread in the order it was asked for. Notices leave by two ways: the
 * holder gets the start and the end of a run, while sinks are handed to events_. The holder has to
 * be set before a start, or that start notice goes nowhere.
 */
#pragma once

#include "download/tasks/task/task_events.h"
#include "download/tasks/task/task_request.h"
#include "interfaces/dispatcher/dispatcher_bridge_getter.h"
#include "interfaces/servers/stat_object.h"
#include "interfaces/tasks/p2p_query_res_param.h"
#include "plugin_support/com/unknown_base.h"

namespace ferrant {

// One download of one file. This is where the calls of any thread meet the engine: what touches the engine,
// or a field that belongs to the frame thread, runs there while the caller waits. So does the destructor.
//
// When the plug-in is unloaded the task loses its engine. Its records can still be read; calls that need the
// engine return E_FAIL.
class CP2spTask final
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, IDispatcherBridgeGetter, IP2spTask7,
                                     ITask2, IP2pQueryResParam, IP2spEventsHolder, IStatObject>,
      private frame_gate::client {
public:
    // Call it on the frame thread, while the gate is open.
    CP2spTask(std::shared_ptr<frame_gate> gate, const task_request& request);
    // control_ keeps a reference to the task with each queued request and while a run is active,
    // so a client's last release does not cut off a download under way.
    ~CP2spTask() override;

    // Runs.
    HRESULT Start() override;
    // task_control::stop waits until the run has ended, except on the frame thread, which would be
    // waiting for work that it has to do itself.
    HRESULT Stop() override;
    HRESULT StopAsync() override;
    // Off the frame thread, a restart needs the stop event to be signalled already: task_control
    // looks at it with a timeout of zero and otherwise returns E_FAIL.
    HRESULT Restart() override;
    // task_control::resume leaves the state at never_started, so a start after it still counts as
    // the first. With is_prev_download set, the resume runs the engine's on_start, and the later
    // start its continue_prev_download.
    HRESULT Resume() override;
    HRESULT SetStartParams(tagSTRING task_text, tagSTRING folder, tagSTRING name,
                           std::int32_t mode_value) override;
    HRESULT GetStopEvent(std::intptr_t* event) override;
    std::int32_t IsRunning() override;

    // Events.
    HRESULT Advise(IP2spTaskEvents* sink) override { return events_.Advise(sink); }
    HRESULT Unadvise(IP2spTaskEvents* sink) override { return events_.Unadvise(sink); }
    // A holder must take itself out before it is destroyed, as the shell's destructor does.
    // Notices look up the holder when they are sent, so one replaced in mid-run gets no end
    // notice.
    HRESULT SetEventsHolder(IP2spEvents* holder) override { return control_.set_holder(holder), S_OK; }
    // The argument is not compared: this clears whichever holder is set.
    HRESULT ClearEventsHolder(IP2spEvents*) override { return SetEventsHolder(nullptr); }

    // Connections and sources.
    HRESULT SetConnectionLimits(std::uint32_t index, std::int32_t wait_seconds, std::int32_t count) override;
    HRESULT SetProxy(std::uint32_t protocol, const proxy_record* proxy) override;
    HRESULT SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) override;
    HRESULT SetMode(std::int32_t mode) override;
    HRESULT SetModeValue(std::int32_t value, std::int32_t) override;
    HRESULT SetConnectionBudget(std::int32_t budget) override;
    HRESULT AddConnectionCount(std::uint32_t count) override;
    HRESULT SetDispatchMode(std::int32_t mode) override;
    HRESULT IsModeSupported(std::int32_t mode) override;
    HRESULT SetResourcesFlag(std::uint32_t which, bool flag) override;
    HRESULT SetUserAgent(tagSTRING agent) override;
    HRESULT SetCookie(tagSTRING cookie) override;
    HRESULT SetIfModifiedSince(tagSTRING time) override;
    HRESULT GetLastModified(IStringSetter* time) override;
    HRESULT GetOriginUrl(IStringSetter* url, IStringSetter*) override;

    // The file and its name.
    HRESULT GetFilePath(IStringSetter* path) override;
    HRESULT SetNamingPolicy(std::int32_t policy) override;
    HRESULT GetNamingPolicy(std::int32_t* policy) override;
    HRESULT SetNameFromSources(std::int32_t enabled) override;
    HRESULT SetForcedName(tagSTRING name) override;
    HRESULT GetForcedName(IStringSetter* name) override;
    HRESULT SetAlternativeName(tagSTRING name) override;
    HRESULT GetAlternativeName(IStringSetter* name) override;
    HRESULT GetCid(IStringSetter* cid) override;
    HRESULT GetGcid(IStringSetter* gcid) override;
    HRESULT GetDownloadedRanges(IRangesSetter* setter) override;

    // The hub and the reports.
    HRESULT SetCidSearch(tagSTRING cid, std::uint64_t size) override;
    HRESULT SetQueryValue(std::int32_t value) override;
    HRESULT SetPeerValue(std::int32_t value) override;
    HRESULT SetFinishedFlag(std::int32_t flag) override;
    HRESULT SetReportValue(std::int32_t value) override;
    HRESULT GetReportValue(std::int32_t* value) override;
    HRESULT SetReportText(tagSTRING text) override;
    HRESULT SetDataFileByte(std::int32_t value) override;
    HRESULT SetTaskText(tagSTRING text) override;
    HRESULT GetTaskText(IStringSetter* text) override;
    HRESULT GetHubFlag(std::uint8_t* flag) override;
    HRESULT GetHubExtension(IStringSetter* extension) override;

    // Figures.
    HRESULT GetTaskInfo(task_info* info) override;
    HRESULT GetResultCode(std::int32_t* code) override;
    HRESULT GetOriginBytes(std::uint64_t* bytes) override;
    HRESULT GetDispatchValue(std::int32_t* speed) override;
    HRESULT GetStatistics(task_statistics* statistics) override;
    HRESULT GetSourceStatistics(source_statistics* statistics) override;
    HRESULT GetOriginStatus(std::int32_t* status) override;
    HRESULT GetSearchStatus(std::int32_t* status, std::int32_t* source_count) override;
    HRESULT LockPipeInfo(std::uint32_t* count) override;
    HRESULT GetPipeInfo(std::uint32_t index, pipe_info* entry) override;
    HRESULT ReadConnectRecords(char* buffer, std::uint32_t size, std::uint32_t* used,
                               std::int32_t* flag) override;
    HRESULT GetName(IStringSetter* name) override;
    HRESULT GetData(IZuData** record) override;
    HRESULT OnReportResult(guid, std::int32_t, IZuData*) override { return S_OK; }

    // Parts.
    HRESULT GetConnectInfo(IConnectInfo** log) override;
    HRESULT GetDataInput(IDataInput** input, std::int32_t kind) override;
    HRESULT GetDataOutput(IDataOutput** output, std::int32_t flag) override;
    HRESULT GetOriginResource(IResource** origin) override;
    HRESULT GetDispatcherBridge(IDispatcherBridge** bridge) override;

    HRESULT GetP2sSubTask(void** sub_task) override;

    HRESULT GetPeerModuleObject(void** module) override;
    HRESULT EnableModule(std::uint32_t kind, bool enabled) override;

private:
    void* find_other_interface(const guid& id) override;
    void on_gate_closed() override;

    // Each runs the action on the frame thread, and returns its HRESULT or S_OK.
    template <class Action>
    HRESULT on_frame(const Action& action);
    template <class Action>
    HRESULT with_engine(const Action& action);

    // Stays above control_, whose initializer dereferences it. Sharing the gate keeps that
    // reference valid for as long as the task lives.
    const std::shared_ptr<frame_gate> gate_;
    task_parameters parameters_;
    // control_ resets the stop event in here before it queues a run, so a wait begun right after a
    // start does not return on the signal of an earlier run.
    task_information info_;
    // task_control takes an empty engine as one at rest: on_ended then releases the threads that
    // wait for a stop and lets go of the run's references.
    std::optional<p2s_task_event_handler> engine_;
    task_control control_{*this, *gate_, engine_, info_, parameters_};
    task_events events_{control_};
    bool is_cid_search_set_ = false;
    std::vector<pipe_info> pipe_snapshot_; // under the object's lock
};

} // namespace ferrant

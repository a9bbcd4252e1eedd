#pragma once

#include "download/tasks/task/forwarding_task.h"
#include "download/tasks/task/inner_task.h"
#include "interfaces/tasks/p2sp_events.h"
#include "interfaces/tasks/p2sp_task_events.h"
#include "plugin_support/com/events_raiser.h"
#include "plugin_support/com/unknown_base.h"

namespace ferrant {

// The task that clients hold. An inner task does the work. When that finds that its URL leads to a stream, or
// from a stream to a file, the shell switches to an inner task of the other kind, and clients see one run.
// The new inner task does not get the settings of the old one.
//
// From every start until its end notice is through, the inner task holds the shell: as its events holder, and
// as a sink of its events. So a client may release the shell at any time; that does not stop the run.
class CP2spTaskShell final : public forwarding_task,
                             private IP2spTaskEvents2,
                             private IP2spTaskEventsEx,
                             private IP2spEvents,
                             private plugin_support::CUnknownMultiThread,
                             private plugin_support::CEventsRaiser<IP2spTaskEvents> {
public:
    // `service` receives the starts and ends. `inner` is what create_inner_task has returned for this kind.
    CP2spTaskShell(std::shared_ptr<frame_gate> gate, com_ptr<IP2spEvents> service, task_kind kind,
                   com_ptr<IP2spTask5> inner);
    ~CP2spTaskShell() override;

    HRESULT QueryInterface(const guid& id, void** out) override;
    std::uint32_t AddRef() override { return add_ref(); }
    std::uint32_t Release() override { return release(); }

    HRESULT Start() override;
    HRESULT Stop() override;
    HRESULT StopAsync() override;
    std::int32_t IsRunning() override;
    HRESULT GetTaskInfo(task_info* info) override;
    HRESULT Advise(IP2spTaskEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IP2spTaskEvents* sink) override { return CEventsRaiser::Unadvise(sink); }

private:
    // Lasts from the old inner task's request until the new one has started.
    struct pending_switch {
        task_request next;
        task_info last_info{};
        bool is_detached = false; // the old inner task has been replaced
    };

    com_ptr<IP2spTask5> inner() const override;
    bool is_switching() const override;
    bool cancel_switch();
    bool carry_out_switch();

    HRESULT OnTaskStarted(IP2spTask*) override;
    HRESULT OnTaskEvent(IP2spTask*, std::int32_t type) override;
    HRESULT OnSwitchTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                         tagSTRING name, tagSTRING_ARRAY) override;

    template <class... Event>
    HRESULT pass_on(const Event&... event) {
        return platform::catch_bad_alloc([&] { raise(event...); });
    }
    using events = IP2spTaskEvents;
    HRESULT OnPipeCreated(IDataPipe* pipe) override { return pass_on(&events::OnPipeCreated, pipe); }
    HRESULT OnPipeClosed(IDataPipe* pipe) override { return pass_on(&events::OnPipeClosed, pipe); }
    HRESULT OnSubTaskCreated(ISubTask* task) override { return pass_on(&events::OnSubTaskCreated, task); }
    HRESULT OnSubTaskClosed(ISubTask* task) override { return pass_on(&events::OnSubTaskClosed, task); }
    HRESULT OnFileCreated(tagSTRING path, std::uint64_t size) override {
        return pass_on(&events::OnFileCreated, path, size);
    }
    HRESULT OnFileSize(std::uint64_t size) override { return pass_on(&events::OnFileSize, size); }
    HRESULT OnContentReset() override { return pass_on(&events::OnContentReset); }
    HRESULT OnHubResult(std::uint32_t resource_count, std::uint64_t size, tagSTRING cid, tagSTRING gcid,
                        tagSTRING bcids, std::uint32_t bcid_count, std::uint32_t block_value) override {
        return pass_on(&events::OnHubResult, resource_count, size, cid, gcid, bcids, bcid_count, block_value);
    }
    HRESULT OnHubFailed(IUnknown* answer) override { return pass_on(&events::OnHubFailed, answer); }
    HRESULT OnReserved() override;

    const std::shared_ptr<frame_gate> gate_;
    const com_ptr<IP2spEvents> service_;

    // Guards the next three. No thread waits for the frame thread while it holds this.
    mutable plugin_support::mutex state_lock_;
    task_kind kind_; // a pre-download becomes fresh at its Start
    com_ptr<IP2spTask5> inner_;
    std::optional<pending_switch> switch_;
};

} // namespace ferrant

#pragma once

#include "download/pipes/server_pipe_manager.h"
#include "download/pipes/server_res_store.h"
#include "download/tasks/engine/p2sp_task_info.h"
#include "download/tasks/engine/speed_limit_adapter.h"
#include "download/tasks/records/connect_info.h"
#include "interfaces/tasks/sub_task.h"
#include "plugin_support/com/events_raiser.h"
#include "plugin_support/com/unknown_base.h"

namespace ferrant {

// Judges the pipes of a sub-task's origin. A task's own P2S sub-task never sees its origin.
class origin_pipe_judge {
public:
    virtual void on_origin_pipe_size(server_pipe& pipe, std::uint64_t size) = 0;
    virtual void on_origin_pipe_closed(server_pipe& pipe) = 0;
    // Returns true if a server's file may begin in the middle of the range, or be longer.
    virtual bool accepts_parts() const = 0;

protected:
    ~origin_pipe_judge() = default;
};

// The part of a download that drives servers other than its origin: it receives the messages of their pipes,
// and lets a pipe go on only if its server has a file of the right size. It borrows everything from its
// owner, who calls `detach` before any of it goes. Clients may hold it for longer. Frame thread only.
class CP2sSubTask final : public plugin_support::counted<plugin_support::CUnknownMultiThread, IP2sSubTask>,
                          private plugin_support::CEventsRaiser<IP2sSubTaskEvents>,
                          private plugin_support::asyn_message_handler,
                          private pipe_observer {
public:
    struct owner_parts {
        std::uint64_t size; // of the servers' file
        task_event_channel& channel;
        IDataOutput& output;
        server_pipe_manager& pipes;
        server_res_store& store;
        p2sp_task_info& task;
        origin_pipe_judge* origin = nullptr; // null for a task's own
    };

    // Receives the messages about the store's mirrors, and with an origin judge also those of its origin.
    // Their pipes open only once it is started.
    explicit CP2sSubTask(const owner_parts& owner);
    ~CP2sSubTask() override;
    // Ends it for good.
    void detach();

    HRESULT Start() override;
    // Gives up every mirror.
    HRESULT Stop() override;
    HRESULT GetResourceCount(std::uint32_t*) override { return E_ACCESSDENIED; }
    HRESULT GetResourceInfo(std::uint32_t, pipe_info*) override { return E_ACCESSDENIED; }
    HRESULT RemoveResourceUrl(tagSTRING) override { return E_ACCESSDENIED; }
    HRESULT IsExhausted() override { return E_ACCESSDENIED; }
    HRESULT GetSpeed(std::uint32_t*, std::uint32_t*) override { return E_ACCESSDENIED; }
    HRESULT SetResourceSetting(std::uint32_t, const proxy_record*) override { return E_ACCESSDENIED; }
    HRESULT GetByteTotals(std::uint64_t*, std::uint64_t*) override { return E_ACCESSDENIED; }
    // Pipes that are open keep the old limit. With null there is only the user's.
    HRESULT SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) override;
    HRESULT GetDownloadedBytes(task_statistics*) override { return E_ACCESSDENIED; }
    HRESULT Advise(IUnknown* sink) override;
    HRESULT Unadvise(IUnknown* sink) override;

    // For the owner, who has learnt the size of the servers' file only now.
    void set_size(std::uint64_t size) { size_ = size; }
    // The origin judge's answers to a pipe that has announced a size.
    void accept_pipe(server_pipe& pipe);
    void refuse_pipe(server_pipe& pipe);

private:
    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_pipe_size(server_pipe& pipe, std::uint64_t size);
    void judge_part(server_pipe& pipe, std::uint64_t size);
    void on_redirect(const redirect_record& redirect);
    void replace_pipe(server_pipe& pipe);
    void on_pipe_failed(server_pipe& pipe);
    void hand_back(server_pipe& pipe);

    void on_pipe_created(IDataPipe* pipe) override { raise(&IP2sSubTaskEvents::OnPipeAdded, pipe); }
    void on_pipe_closed(IDataPipe* pipe) override { raise(&IP2sSubTaskEvents::OnPipeRemoved, pipe); }

    std::optional<owner_parts> owner_; // until it is detached
    std::uint64_t size_;
    bool is_started_ = false;
    std::optional<speed_limit_adapter> limiter_; // while it is started, and from SetSpeedLimit on
};

} // namespace ferrant

#pragma once

#include "download/tasks/sub_task/p2sp_sub_task_imp.h"
#include "download/tasks/task/frame_gate.h"
#include "interfaces/tasks/p2p_query_res_param.h"

namespace ferrant {

// Fetches a range of a caller's file through the caller's dispatcher and output. It may be started again
// after a stop, with a new engine; the servers that a client has named belong to one run.
//
// When the plug-in is unloaded it loses its engine. A client that still holds it then gets E_FAIL.
class CP2spSubTask final
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, IP2spSubTask4, IP2pQueryResParam>,
      private frame_gate::client {
public:
    // Call it on the frame thread, while the gate is open.
    CP2spSubTask(std::shared_ptr<frame_gate> gate, std::shared_ptr<sub_task_parameters> parameters);
    // Stops it first.
    ~CP2spSubTask() override;

    HRESULT Start() override;
    HRESULT Stop() override;
    HRESULT SetActive(bool active) override;
    HRESULT Advise(IUnknown* sink) override;
    HRESULT Unadvise(IUnknown* sink) override;

    // What it is to fetch.
    HRESULT SetFileSize(std::uint64_t size) override;
    HRESULT SetCid(tagSTRING cid) override;
    HRESULT SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) override;
    HRESULT SetResourceSetting(std::uint32_t protocol, const proxy_record* proxy) override;

    // Its servers.
    HRESULT AddServerResource(const server_source* source) override;
    HRESULT AddServerResource2(const server_source* source, std::uint64_t media_start, std::int32_t,
                               std::int32_t) override;
    HRESULT RemoveResourceUrl(tagSTRING url) override;
    HRESULT GetP2sSubTask(IP2sSubTask** sub_task) override;
    HRESULT GetOriginResource(IResource** origin) override;

    // Its peers.
    HRESULT EnablePeers(bool enabled) override;
    HRESULT AddPeer(const std::intptr_t* values) override;
    HRESULT AddPeerEx(const std::intptr_t* values) override;
    HRESULT GetPeerSubTask(IPeerSubTask** sub_task) override;
    HRESULT GetDownloadedRanges(IRangesSetter* setter) override;
    HRESULT AddConnectionCount(std::uint32_t) override { return S_OK; }

    // The hub.
    HRESULT InsertServer(tagSTRING cid, tagSTRING gcid, std::int32_t first_value, tagSTRING_ARRAY servers,
                         tagSTRING suffix, std::int32_t second_value) override;
    HRESULT ReportResourceChanges(std::uint64_t size, tagSTRING cid, tagSTRING gcid, tagSTRING text) override;
    HRESULT SearchAuxiliary(std::uint8_t kind, tagSTRING text1, tagSTRING text2,
                            const std::int32_t (&values)[3], bool flag) override;

    // Figures of the current run, or of the last.
    HRESULT IsExhausted() override;
    HRESULT GetSpeed(std::uint32_t* download, std::uint32_t* upload) override;
    HRESULT GetStatus(sub_task_status* status) override;
    HRESULT GetResourceCount(std::uint32_t* count) override;
    HRESULT GetResourceInfo(std::uint32_t index, pipe_info* info) override;
    HRESULT GetByteTotals(std::uint64_t* received, std::uint64_t* second) override;
    HRESULT GetDownloadedBytes(task_statistics* bytes) override;
    HRESULT GetSourceStatistics(source_statistics* statistics) override;

private:
    void* find_other_interface(const guid& id) override;
    void on_gate_closed() override;
    void drop_run();
    bool is_running() const { return run_ && run_->is_running(); }

    template <class Action>
    HRESULT call(const Action& action);

    const std::shared_ptr<frame_gate> gate_;
    std::shared_ptr<sub_task_parameters> parameters_; // null once the plug-in is unloaded
    sub_task_events events_{*static_cast<IP2spSubTask4*>(this)};
    std::shared_ptr<p2sp_sub_task_imp> run_; // the current or the last; null before the first start

    // For the next run.
    std::vector<com_ptr<server_resource>> servers_;
    std::vector<peer_record> peers_;
    std::vector<extended_peer_record> extended_peers_;
};

} // namespace ferrant

#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/dispatcher/dispatcher_bridge_getter.h"
#include "interfaces/servers/stat_object.h"
#include "interfaces/tasks/p2p_query_res_param.h"
#include "interfaces/tasks/p2sp_task.h"

namespace ferrant {

// The calls of a task that are simply passed on to an inner task. One of an interface that the inner task
// lacks returns E_UNEXPECTED. The parts of an inner task that is being replaced are not handed out.
class forwarding_task : public IP2spTask6,
                        public ITask2,
                        public IStatObject,
                        public IP2pQueryResParam,
                        public IDispatcherBridgeGetter {
public:
    HRESULT GetStopEvent(std::intptr_t* event) override { return forward(&IP2spTask5::GetStopEvent, event); }
    HRESULT GetConnectInfo(IConnectInfo** log) override {
        return is_switching() ? E_FAIL : forward(&IP2spTask5::GetConnectInfo, log);
    }
    HRESULT GetDataInput(IDataInput** input, std::int32_t kind) override {
        return is_switching() ? E_FAIL : forward(&IP2spTask5::GetDataInput, input, kind);
    }
    HRESULT GetDataOutput(IDataOutput** output, std::int32_t flag) override {
        return is_switching() ? E_FAIL : forward(&IP2spTask5::GetDataOutput, output, flag);
    }
    HRESULT LockPipeInfo(std::uint32_t* count) override { return forward(&IP2spTask5::LockPipeInfo, count); }
    HRESULT GetPipeInfo(std::uint32_t index, pipe_info* entry) override {
        return forward(&IP2spTask5::GetPipeInfo, index, entry);
    }
    HRESULT ReadConnectRecords(char* buffer, std::uint32_t size, std::uint32_t* used,
                               std::int32_t* flag) override {
        return forward(&IP2spTask5::ReadConnectRecords, buffer, size, used, flag);
    }
    HRESULT SetConnectionLimits(std::uint32_t index, std::int32_t wait_seconds, std::int32_t count) override {
        return forward(&IP2spTask5::SetConnectionLimits, index, wait_seconds, count);
    }
    HRESULT SetProxy(std::uint32_t protocol, const proxy_record* proxy) override {
        return forward(&IP2spTask5::SetProxy, protocol, proxy);
    }
    HRESULT SetNamingPolicy(std::int32_t policy) override {
        return forward(&IP2spTask5::SetNamingPolicy, policy);
    }
    HRESULT GetNamingPolicy(std::int32_t* policy) override {
        return forward(&IP2spTask5::GetNamingPolicy, policy);
    }
    HRESULT SetDispatchMode(std::int32_t mode) override {
        return forward(&IP2spTask5::SetDispatchMode, mode);
    }
    HRESULT IsModeSupported(std::int32_t mode) override {
        return forward(&IP2spTask5::IsModeSupported, mode);
    }
    HRESULT GetDispatchValue(std::int32_t* speed) override {
        return forward(&IP2spTask5::GetDispatchValue, speed);
    }
    HRESULT SetReportValue(std::int32_t value) override {
        return forward(&IP2spTask5::SetReportValue, value);
    }
    HRESULT GetReportValue(std::int32_t* value) override {
        return forward(&IP2spTask5::GetReportValue, value);
    }
    HRESULT SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) override {
        return forward(&IP2spTask5::SetSpeedLimit, kind, limit);
    }
    HRESULT GetStatistics(task_statistics* statistics) override {
        return forward(&IP2spTask5::GetStatistics, statistics);
    }
    HRESULT EnableModule(std::uint32_t kind, bool enabled) override {
        return forward(&IP2spTask5::EnableModule, kind, enabled);
    }
    HRESULT SetTaskText(tagSTRING text) override { return forward(&ITask2::SetTaskText, text); }
    HRESULT GetTaskText(IStringSetter* text) override { return forward(&ITask2::GetTaskText, text); }
    HRESULT GetP2sSubTask(void** sub_task) override {
        return is_switching() ? E_FAIL : forward(&IP2spTask5::GetP2sSubTask, sub_task);
    }
    HRESULT GetPeerModuleObject(void** module) override {
        return is_switching() ? E_FAIL : forward(&IP2spTask5::GetPeerModuleObject, module);
    }
    HRESULT Resume() override { return forward(&IP2spTask5::Resume); }
    HRESULT SetStartParams(tagSTRING task_text, tagSTRING folder, tagSTRING name,
                           std::int32_t mode_value) override {
        return forward(&IP2spTask5::SetStartParams, task_text, folder, name, mode_value);
    }
    HRESULT SetQueryValue(std::int32_t value) override { return forward(&IP2spTask5::SetQueryValue, value); }
    HRESULT SetMode(std::int32_t mode) override { return forward(&IP2spTask5::SetMode, mode); }
    HRESULT SetFinishedFlag(std::int32_t flag) override {
        return forward(&IP2spTask5::SetFinishedFlag, flag);
    }
    HRESULT SetCidSearch(tagSTRING cid, std::uint64_t size) override {
        return forward(&IP2spTask5::SetCidSearch, cid, size);
    }
    HRESULT SetReportText(tagSTRING text) override { return forward(&IP2spTask5::SetReportText, text); }
    HRESULT SetModeValue(std::int32_t value, std::int32_t ignored) override {
        return forward(&IP2spTask5::SetModeValue, value, ignored);
    }
    HRESULT SetConnectionBudget(std::int32_t budget) override {
        return forward(&IP2spTask5::SetConnectionBudget, budget);
    }
    HRESULT SetCookie(tagSTRING cookie) override { return forward(&IP2spTask5::SetCookie, cookie); }
    HRESULT SetIfModifiedSince(tagSTRING time) override {
        return forward(&IP2spTask5::SetIfModifiedSince, time);
    }
    HRESULT GetOriginUrl(IStringSetter* url, IStringSetter* ignored) override {
        return forward(&IP2spTask5::GetOriginUrl, url, ignored);
    }
    HRESULT GetResultCode(std::int32_t* code) override { return forward(&IP2spTask5::GetResultCode, code); }
    HRESULT GetOriginBytes(std::uint64_t* bytes) override {
        return forward(&IP2spTask5::GetOriginBytes, bytes);
    }
    HRESULT GetGcid(IStringSetter* gcid) override { return forward(&IP2spTask5::GetGcid, gcid); }
    HRESULT GetCid(IStringSetter* cid) override { return forward(&IP2spTask5::GetCid, cid); }
    HRESULT GetLastModified(IStringSetter* time) override {
        return forward(&IP2spTask5::GetLastModified, time);
    }
    HRESULT GetFilePath(IStringSetter* path) override { return forward(&IP2spTask5::GetFilePath, path); }
    HRESULT GetSourceStatistics(source_statistics* statistics) override {
        return forward(&IP2spTask5::GetSourceStatistics, statistics);
    }
    HRESULT SetNameFromSources(std::int32_t enabled) override {
        return forward(&IP2spTask5::SetNameFromSources, enabled);
    }
    HRESULT GetHubFlag(std::uint8_t* flag) override { return forward(&IP2spTask5::GetHubFlag, flag); }
    HRESULT SetUserAgent(tagSTRING agent) override { return forward(&IP2spTask5::SetUserAgent, agent); }
    HRESULT SetResourcesFlag(std::uint32_t which, bool flag) override {
        return forward(&IP2spTask5::SetResourcesFlag, which, flag);
    }
    HRESULT SetPeerValue(std::int32_t value) override { return forward(&IP2spTask5::SetPeerValue, value); }
    HRESULT GetOriginResource(IResource** origin) override {
        return is_switching() ? E_FAIL : forward(&IP2spTask5::GetOriginResource, origin);
    }
    HRESULT SetForcedName(tagSTRING name) override { return forward(&IP2spTask5::SetForcedName, name); }
    HRESULT GetForcedName(IStringSetter* name) override { return forward(&IP2spTask5::GetForcedName, name); }
    HRESULT Restart() override { return is_switching() ? E_FAIL : forward(&IP2spTask5::Restart); }
    HRESULT SetAlternativeName(tagSTRING name) override {
        return forward(&IP2spTask5::SetAlternativeName, name);
    }
    HRESULT GetAlternativeName(IStringSetter* name) override {
        return forward(&IP2spTask5::GetAlternativeName, name);
    }
    HRESULT SetDataFileByte(std::int32_t value) override {
        return forward(&IP2spTask5::SetDataFileByte, value);
    }
    HRESULT GetHubExtension(IStringSetter* extension) override {
        return forward(&IP2spTask6::GetHubExtension, extension);
    }
    HRESULT GetName(IStringSetter* name) override { return forward(&IStatObject::GetName, name); }
    HRESULT GetData(IZuData** record) override { return forward(&IStatObject::GetData, record); }
    HRESULT OnReportResult(guid report_id, std::int32_t result, IZuData* reply) override {
        return forward(&IStatObject::OnReportResult, report_id, result, reply);
    }
    HRESULT GetDispatcherBridge(IDispatcherBridge** bridge) override {
        return is_switching() ? E_FAIL : forward(&IDispatcherBridgeGetter::GetDispatcherBridge, bridge);
    }

    // An inner task need not have these two.
    HRESULT GetDownloadedRanges(IRangesSetter* setter) override {
        const auto query = inner().as<IP2pQueryResParam>();
        return query ? query->GetDownloadedRanges(setter) : S_OK;
    }
    HRESULT AddConnectionCount(std::uint32_t count) override {
        const auto query = inner().as<IP2pQueryResParam>();
        return query ? query->AddConnectionCount(count) : S_OK;
    }

protected:
    ~forwarding_task() = default;

    virtual com_ptr<IP2spTask5> inner() const = 0;
    virtual bool is_switching() const = 0;

private:
    template <class I, class... Parameters, class... Arguments>
    HRESULT forward(HRESULT (I::*method)(Parameters...), Arguments... arguments) {
        com_ptr<I> target;
        if constexpr (std::is_base_of_v<I, IP2spTask5>)
            target = inner().get();
        else
            target = inner().as<I>();
        return target ? (target.get()->*method)(arguments...) : E_UNEXPECTED;
    }
};

} // namespace ferrant

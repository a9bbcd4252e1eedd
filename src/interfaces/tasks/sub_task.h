// Sub-tasks: download workers that have no file and no dispatcher of their own. They fetch bytes into the
// output of their owner, through the owner's dispatcher.
#pragma once

#include "interfaces/dispatcher/resource.h"
#include "interfaces/tasks/task.h"

struct IPeerSubTask;
struct source_statistics;

// Call a sub-task, and release it, on the frame thread.
struct ISubTask : IUnknown {
    static constexpr guid iid = "{DC56645A-F99C-4A67-B3A8-0D4893BE673B}"_guid;

    virtual HRESULT Start() = 0;
    virtual HRESULT Stop() = 0;
    // The sources of a sub-task, as ITask::GetPipeInfo gives those of a task.
    virtual HRESULT GetResourceCount(std::uint32_t* count) = 0;
    virtual HRESULT GetResourceInfo(std::uint32_t index, pipe_info* info) = 0;
    virtual HRESULT RemoveResourceUrl(tagSTRING url) = 0;
    // Returns S_OK if no source can bring more, else S_FALSE.
    virtual HRESULT IsExhausted() = 0;
    virtual HRESULT GetSpeed(std::uint32_t* download, std::uint32_t* upload) = 0; // bytes per second
    // Sets the proxy for the URLs of one url_protocol. The password ends with a zero byte.
    virtual HRESULT SetResourceSetting(std::uint32_t protocol, const proxy_record* proxy) = 0;
    // `second` is a count that a peer module may keep for its clients. It stays 0 without one.
    virtual HRESULT GetByteTotals(std::uint64_t* received, std::uint64_t* second) = 0;
    // `kind` is an ITask::limit_kind.
    virtual HRESULT SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) = 0;
    virtual HRESULT GetDownloadedBytes(task_statistics* bytes) = 0;
    // Adds a sink, which must have the events interface of this kind of sub-task. Returns E_UNEXPECTED if it
    // is known already, and so does Unadvise if it is not.
    virtual HRESULT Advise(IUnknown* sink) = 0;
    virtual HRESULT Unadvise(IUnknown* sink) = 0;
};

// The part of a download that drives its servers. It offers only Start, Stop, SetSpeedLimit and its events;
// the other calls return E_ACCESSDENIED.
struct IP2sSubTask : ISubTask {
    static constexpr guid iid = "{30EB59A0-539B-4DB6-9A82-5A9F4CB6642E}"_guid;
};

// Learns of a P2S sub-task's pipes. Those of a task's origin are reported by the task.
struct IP2sSubTaskEvents : IUnknown {
    static constexpr guid iid = "{7A1D3C0E-52B8-4E96-8F47-C0D9B6E2315A}"_guid;

    virtual HRESULT OnPipeAdded(IDataPipe* pipe) = 0;
    virtual HRESULT OnPipeRemoved(IDataPipe* pipe) = 0;
};

// How a P2SP sub-task is doing.
struct [[gnu::packed]] sub_task_status {
    enum state_code : std::int32_t { started = 0, data_flowing = 2, at_rest = 10 };

    std::int32_t state;
    std::int32_t reserved1;
    std::int32_t reserved2; // 1
    std::uint32_t downloading_count;
    std::int32_t reserved3;
    std::uint32_t source_count;
    std::uint32_t server_count;
    std::uint64_t size;
    std::uint64_t received_bytes;
    std::uint32_t reserved4[4];
    char text[1024]; // empty
    std::int32_t has_gcid;
    std::uint64_t second_bytes; // as in GetByteTotals
};
static_assert(sizeof(sub_task_status) == 1096);

// A server that has the bytes of a sub-task. An empty user agent stands for the default.
struct server_source {
    tagSTRING url;
    tagSTRING referrer;
    resource_values values;
    std::int32_t more_values[3] = {}; // kept without effect
    tagSTRING user_agent;
    std::uint8_t level = IResource2::not_set;
    std::uint8_t use_priority = IResource2::not_set;
};

// Fetches a range of the caller's file, which is known by its content ids or by a URL. A server's file holds
// exactly the bytes of that range.
struct IP2spSubTask : ISubTask {
    static constexpr guid iid = "{B017B7B1-CC29-407C-B4B3-CE78EDFFB392}"_guid;

    // Each fails while there is no such part.
    virtual HRESULT GetP2sSubTask(IP2sSubTask** sub_task) = 0;
    virtual HRESULT GetPeerSubTask(IPeerSubTask** sub_task) = 0;
    // An inactive sub-task asks no hub, and its peers fetch nothing.
    virtual HRESULT SetActive(bool active) = 0;
    virtual HRESULT GetStatus(sub_task_status* status) = 0;
    virtual HRESULT GetSourceStatistics(source_statistics* statistics) = 0;
    virtual HRESULT ReportResourceChanges(std::uint64_t size, tagSTRING cid, tagSTRING gcid,
                                          tagSTRING text) = 0;
    virtual HRESULT EnablePeers(bool enabled) = 0;
};

struct IP2spSubTask2 : IP2spSubTask {
    static constexpr guid iid = "{724971CD-ADD5-43A8-85B0-DC932AEE7706}"_guid;

    // Has a sub-task that was made by URL search by this content id.
    virtual HRESULT SetCid(tagSTRING cid) = 0;
    // Fails if the URL cannot be parsed.
    virtual HRESULT AddServerResource(const server_source* source) = 0;
    // Take the seven and eleven values that describe a peer to the peer module.
    virtual HRESULT AddPeer(const std::intptr_t* values) = 0;
    virtual HRESULT AddPeerEx(const std::intptr_t* values) = 0;
};

struct IP2spSubTask3 : IP2spSubTask2 {
    static constexpr guid iid = "{1851A2D0-0158-426E-946B-66441E2A6643}"_guid;

    // Tells the hub where the range can be had. Returns S_FALSE unless both ids have 20 bytes.
    virtual HRESULT InsertServer(tagSTRING cid, tagSTRING gcid, std::int32_t first_value,
                                 tagSTRING_ARRAY servers, tagSTRING suffix, std::int32_t second_value) = 0;
    // Returns S_FALSE if the size is refused.
    virtual HRESULT SetFileSize(std::uint64_t size) = 0;
    virtual HRESULT GetOriginResource(IResource** origin) = 0;
};

struct IP2spSubTask4 : IP2spSubTask3 {
    static constexpr guid iid = "{946DFCF7-96BB-494D-A619-A5B5C90B8398}"_guid;

    virtual HRESULT AddServerResource2(const server_source* source, std::uint64_t media_start,
                                       std::int32_t reserved1, std::int32_t reserved2) = 0;
    // Asks the hub by other facts than URL and content id. Returns E_FAIL while such a query is unanswered.
    virtual HRESULT SearchAuxiliary(std::uint8_t kind, tagSTRING text1, tagSTRING text2,
                                    const std::int32_t (&values)[3], bool flag) = 0;
};

struct IP2spSubTaskEvents : IUnknown {
    static constexpr guid iid = "{C48E0F92-6D15-4B7A-A3F6-19E7D25B804C}"_guid;

    virtual HRESULT OnSubTaskAdded(ISubTask* part) = 0;
    virtual HRESULT OnSubTaskRemoved(ISubTask* part) = 0;
    // An id that the hub has not named is empty.
    virtual HRESULT OnQueryResult(std::uint32_t resource_count, std::uint64_t size, tagSTRING cid,
                                  tagSTRING gcid, tagSTRING bcids, std::uint32_t bcid_count,
                                  std::uint32_t block_value) = 0;
    // `kind` is 0 if no answer has come.
    virtual HRESULT OnQueryFailed(std::int32_t kind) = 0;
    // A pipe of the origin has announced this size; all ones when it has closed.
    virtual HRESULT OnPipeFileSize(IDataPipe* pipe, std::uint64_t size) = 0;
    virtual HRESULT OnEvent8(std::int32_t, std::int32_t, std::int32_t, std::int32_t, std::int32_t) = 0;
};

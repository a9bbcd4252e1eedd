// Optional modules that download from peers. No library provides one, and a task does without them.
#pragma once

#include "interfaces/tasks/p2p_query_res_param.h"
#include "interfaces/tasks/sub_task.h"

struct IDataInput;
struct IDispatcherBridge;

// What the hub has said about peers. It only passes through.
struct hub_peer_values {
    std::int32_t first = 0;
    std::int32_t second = 0;
    std::int32_t third = 0;
    std::int32_t cdn_threshold = 0;
    std::int32_t fourth = 0;
};

// The file that a module is to fetch, and where it finds and leaves its bytes.
struct peer_download {
    tagSTRING cid;
    tagSTRING gcid;
    std::uint64_t size;
    std::uint64_t start; // of its first byte in the output
    IUnknown* channel;   // an IConnectInfo
    IDispatcherBridge* dispatcher;
    IDataOutput* output;
    IUnknown* input_or_context; // an IDataInput for a task; what a sub-task's client gave it
    std::int32_t peer_value;    // of a task
    std::int32_t flag;          // this and the next of a sub-task
    std::int32_t mode;
    std::int32_t uses_issue_hub;
    // How often a peer is tried again, with how many seconds between two tries.
    std::int32_t retry_count;
    std::int32_t retry_wait;
    std::int32_t step_count; // as the settings have it
};

// A module's part of one download.
struct IPeerSubTask : ISubTask {
    static constexpr guid iid = "{8DE54C87-A7AC-4576-95E6-50FD3AF60D9A}"_guid;

    virtual HRESULT Reserved16() = 0;
    virtual HRESULT Reserved17() = 0;
    virtual HRESULT SetQueryResult(IP2pQueryResParam* task, std::uint32_t resource_count,
                                   const hub_peer_values* values) = 0;
    virtual HRESULT AddPeer(const std::intptr_t* values) = 0; // seven
    // Two values that an inactive sub-task sets to -1, and later restores.
    virtual HRESULT GetFirstValue(std::int32_t* value) = 0;
    virtual HRESULT SetFirstValue(std::int32_t value) = 0;
    virtual HRESULT Reserved22() = 0;
    virtual HRESULT GetSecondValue(std::int32_t* value) = 0;
    virtual HRESULT SetSecondValue(std::int32_t value) = 0;
    virtual HRESULT Reserved25() = 0;
    virtual HRESULT GetSourceStatistics(source_statistics* statistics) = 0;
};

struct IPeerSubTaskEx : IPeerSubTask {
    static constexpr guid iid = "{1B135DF6-27DC-4CEE-91CA-EF08845C3CFC}"_guid;

    virtual HRESULT AddPeerEx(const std::intptr_t* values) = 0; // eleven
};

inline constexpr guid SID_PeerModule = "{A71F90F6-140A-4A2F-86B6-35A5726EF0DE}"_guid;
inline constexpr guid SID_BtModule = "{29AF5E70-1FD6-4A46-A9FC-F7C2746AC187}"_guid;
inline constexpr guid SID_EmuleModule = "{8AD53FEB-080D-49A5-B983-721B04B4EBB4}"_guid;

// The service of each of the three modules.
struct IPeerModule : IUnknown {
    static constexpr guid iid = SID_PeerModule;

    virtual HRESULT Reserved3() = 0;
    virtual HRESULT CreateForTask(const peer_download* download, IPeerSubTask** part) = 0;
    virtual HRESULT CreateForSubTask(const peer_download* download, IPeerSubTask** part) = 0;
    // A task has completed its file.
    virtual HRESULT OnTaskCompleted(tagSTRING cid, tagSTRING gcid, std::uint64_t size, tagSTRING path,
                                    std::int32_t peer_value) = 0;
    virtual HRESULT Reserved7() = 0;
    virtual HRESULT ReportResourceChanges(tagSTRING cid, tagSTRING gcid, std::uint64_t size, tagSTRING text,
                                          std::int32_t uses_issue_hub) = 0;
};

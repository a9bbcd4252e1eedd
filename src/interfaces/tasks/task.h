#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/com/tag_string.h"

struct IConnectInfo;
struct IDataInput;
struct IDataOutput;
struct ISpeedLimit;
struct proxy_record;

// One source of a task, in a snapshot that LockPipeInfo has taken.
struct [[gnu::packed]] pipe_info {
    std::int32_t state; // 2 while it delivers, 4 once it has failed
    std::uint32_t url_length;
    char url[1024]; // not terminated
    std::uint64_t received_bytes;
    std::uint32_t connection_peak;
};
static_assert(sizeof(pipe_info) == 1044);

// The bytes that the sources of a task have delivered.
struct task_statistics {
    std::uint64_t origin_bytes;
    std::uint64_t server_bytes; // of all servers, the origin included
    std::uint64_t module_bytes[4];
};
static_assert(sizeof(task_statistics) == 48);

// A download. It may be started, stopped and started again; each such run ends with one OnTaskEvent of the
// service. Any thread may call.
struct ITask : IUnknown {
    static constexpr guid iid = "{84B63C19-BEB8-457E-8160-AC89577F5AE2}"_guid;

    enum input_kind : std::int32_t { client_input = 0, peer_input = 1 };
    enum limit_kind : std::uint32_t { upload_limit = 0, download_limit = 1 };
    enum module_kind : std::uint32_t { peer_module = 1, bt_module = 2, emule_module = 3 };

    // Starts the task, or restarts it after a stop. Returns E_UNEXPECTED if it is started already.
    virtual HRESULT Start() = 0;
    // Stops the task and, except on the frame thread, waits for the end of the run. Returns E_UNEXPECTED if
    // it is stopped already.
    virtual HRESULT Stop() = 0;
    virtual HRESULT StopAsync() = 0;
    // Stores the handle of an event that is set from the end of a run until the next start.
    virtual HRESULT GetStopEvent(std::intptr_t* event) = 0;
    // Returns 1 or 0, not an HRESULT.
    virtual std::int32_t IsRunning() = 0;

    virtual HRESULT GetConnectInfo(IConnectInfo** log) = 0;
    virtual HRESULT GetDataInput(IDataInput** input, std::int32_t kind) = 0;
    // Stores nothing unless `flag` is 0.
    virtual HRESULT GetDataOutput(IDataOutput** output, std::int32_t flag) = 0;
    // Takes a new snapshot of the sources, and stores its number of entries.
    virtual HRESULT LockPipeInfo(std::uint32_t* count) = 0;
    // Copies an entry of that snapshot. Returns E_FAIL past its end.
    virtual HRESULT GetPipeInfo(std::uint32_t index, pipe_info* entry) = 0;
    // Reads the task's log, as IConnectInfo::TakeLines does.
    virtual HRESULT ReadConnectRecords(char* buffer, std::uint32_t size, std::uint32_t* used,
                                       std::int32_t* flag) = 0;

    // Sets how often a source is tried again: the origin with index 0, a peer with 2. Nothing uses index 1.
    virtual HRESULT SetConnectionLimits(std::uint32_t index, std::int32_t wait_seconds,
                                        std::int32_t count) = 0;
    // Sets the proxy for the URLs of one url_protocol.
    virtual HRESULT SetProxy(std::uint32_t protocol, const proxy_record* proxy) = 0;
    // A negative policy keeps the caller's file name.
    virtual HRESULT SetNamingPolicy(std::int32_t policy) = 0;
    virtual HRESULT GetNamingPolicy(std::int32_t* policy) = 0;
    // Mode 0 is high speed and 1 play while downloading.
    virtual HRESULT SetDispatchMode(std::int32_t mode) = 0;
    // Returns S_OK for yes and S_FALSE for no.
    virtual HRESULT IsModeSupported(std::int32_t mode) = 0;
    // Stores the download speed in bytes per second; 0 while the task does not run.
    virtual HRESULT GetDispatchValue(std::int32_t* speed) = 0;
    // A value for the reports to the hub.
    virtual HRESULT SetReportValue(std::int32_t value) = 0;
    virtual HRESULT GetReportValue(std::int32_t* value) = 0;
    // Gives the task a limit of its own. With null it has only the user's.
    virtual HRESULT SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) = 0;
    virtual HRESULT GetStatistics(task_statistics* statistics) = 0;
    virtual HRESULT EnableModule(std::uint32_t kind, bool enabled) = 0;
};

// Adds a text that the task keeps for its client.
struct ITask2 : ITask {
    static constexpr guid iid = "{86861720-5499-411A-A21B-202A174B159B}"_guid;

    // Ignores an empty text.
    virtual HRESULT SetTaskText(tagSTRING text) = 0;
    virtual HRESULT GetTaskText(IStringSetter* text) = 0;
};

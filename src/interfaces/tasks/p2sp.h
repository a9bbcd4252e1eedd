#pragma once

#include "interfaces/com/string_setter.h"
#include "interfaces/com/tag_string.h"

struct IDataOutput;
struct IDispatcherBridge;
struct IP2spEvents;
struct IP2spSubTask;
struct IP2spTask;

// The download service. A task is known by its path: the folder, which ends in a separator, followed by the
// file name. A URL that cannot be parsed or served gives E_FAIL. Any thread may call.
struct IP2sp : IUnknown {
    static constexpr guid iid = "{CF9EF3F6-C62D-4CD7-A5DF-9DA74392F5D7}"_guid;

    virtual HRESULT Advise(IP2spEvents* sink) = 0;
    virtual HRESULT Unadvise(IP2spEvents* sink) = 0;

    // Creates a task that is not started yet. With an empty name the file is named after the URL.
    virtual HRESULT CreateTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                               tagSTRING name, IP2spTask** task) = 0;
    // Does the same over the files that an earlier task has left. Returns E_FAIL if they are not there.
    virtual HRESULT ContinueTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                                 tagSTRING name, IP2spTask** task) = 0;
    // Creates a pre-download; see IP2spTask::Resume.
    virtual HRESULT CreatePreTask(tagSTRING url, tagSTRING referrer, IP2spTask** task) = 0;

    // Each creates a sub-task, which fetches bytes into the output of a running task through the task's
    // dispatcher. `channel` is the task's IConnectInfo, and `start` the position of the bytes in the task's
    // file. Ids may be empty if the client names the servers itself. Call them on the frame thread. Stop the
    // sub-task when the task starts its file over.
    virtual HRESULT CreateSubTaskByCid(tagSTRING cid, tagSTRING gcid, std::uint64_t start, std::uint64_t size,
                                       IUnknown* channel, IDispatcherBridge* dispatcher, IDataOutput* output,
                                       IUnknown* peer_context, std::int32_t flag, std::int32_t mode,
                                       std::int32_t uses_issue_hub, IP2spSubTask** sub_task) = 0;
    virtual HRESULT CreateSubTaskByUrl(tagSTRING url, tagSTRING referrer, tagSTRING name, IUnknown* channel,
                                       IDispatcherBridge* dispatcher, IDataOutput* output,
                                       IUnknown* peer_context, std::int32_t flag, std::int32_t mode,
                                       std::int32_t uses_issue_hub, IP2spSubTask** sub_task) = 0;

    // Returns S_OK if the files of an unfinished task are there, S_FALSE if not, and E_FAIL if its progress
    // file cannot be read.
    virtual HRESULT CheckTaskFiles(tagSTRING path) = 0;
    // Passes the name without a trailing ".vq.cfg" or ".vq".
    virtual HRESULT GetNameWithoutTempSuffix(tagSTRING name, IStringSetter* result) = 0;
    // These three return E_FAIL if there is no progress file, or it cannot be used.
    virtual HRESULT GetTaskUrls(tagSTRING path, IStringSetter* url, IStringSetter* referrer) = 0;
    virtual HRESULT SetTaskUrls(tagSTRING path, tagSTRING url, tagSTRING referrer) = 0;
    virtual HRESULT DeleteTaskFiles(tagSTRING path) = 0;
};

struct IP2sp2 : IP2sp {
    static constexpr guid iid = "{4396DF5E-0739-4AC6-AB12-EEBE0BCD92BC}"_guid;

    virtual HRESULT CreateSubTaskByUrl2(tagSTRING url, tagSTRING referrer, tagSTRING name, IUnknown* channel,
                                        IDispatcherBridge* dispatcher, IDataOutput* output,
                                        IUnknown* peer_context, std::int32_t flag, std::int32_t mode,
                                        std::int32_t uses_issue_hub, std::uint64_t size,
                                        IP2spSubTask** sub_task) = 0;
};

// The task that the download service hands out, in the versions of its interface.
#pragma once

#include "interfaces/tasks/task.h"

struct IP2spTaskEvents;
struct IResource;
struct source_statistics;

// How far a task has come.
struct [[gnu::packed]] task_info {
    std::int32_t state; // 0 started, 1 creating the files, 2 data flows; else the last run's exit_type
    std::int32_t is_data_started;
    std::int32_t supports_ranges; // 1 until data has started
    std::int32_t reserved;
    std::uint32_t connection_count; // 0 if it has reached the next field
    std::uint32_t connection_limit; // set by the caller
    std::uint32_t server_count;
    std::uint64_t file_size;        // 0 while it is unknown
    std::uint64_t received_bytes;   // from all sources, also bytes that were not kept
    std::uint64_t downloaded_bytes; // of the file, also by earlier runs; 0 while its size is unknown
    std::int32_t is_file_created;
    std::uint32_t name_length;
    char name[1024]; // terminated
    std::int32_t has_cid;
    std::uint64_t second_bytes; // as in ISubTask::GetByteTotals
};
static_assert(sizeof(task_info) == 1096);

struct IP2spTask : ITask {
    static constexpr guid iid = "{C307EDE2-FDA1-4697-A343-5500523BA56A}"_guid;

    enum source_mode : std::int32_t { all_sources = 0, origin_only = 1, correct_origin = 2 };

    virtual HRESULT Advise(IP2spTaskEvents* sink) = 0;
    virtual HRESULT Unadvise(IP2spTaskEvents* sink) = 0;
    virtual HRESULT GetP2sSubTask(void** sub_task) = 0;
    // Fails while there is no peer module.
    virtual HRESULT GetPeerModuleObject(void** module) = 0;

    // A pre-download fetches the beginning of a file that has no folder yet. Resume starts it, and Start
    // turns it into a full download with what SetStartParams was given. An empty name keeps the URL's.
    virtual HRESULT Resume() = 0;
    virtual HRESULT SetStartParams(tagSTRING task_text, tagSTRING folder, tagSTRING name,
                                   std::int32_t mode_value) = 0;

    virtual HRESULT SetQueryValue(std::int32_t value) = 0;
    // Takes a source_mode. A continued task ignores `all_sources`, and `origin_only` too if its bytes come
    // from a mirror that it has settled on.
    virtual HRESULT SetMode(std::int32_t mode) = 0;
    // Any value but 0 says that the sources need no more reports.
    virtual HRESULT SetFinishedFlag(std::int32_t flag) = 0;
    // Has the task search by these 20 bytes and the file's size instead of its URL. Only the first call
    // counts.
    virtual HRESULT SetCidSearch(tagSTRING cid, std::uint64_t size) = 0;
    virtual HRESULT SetReportText(tagSTRING text) = 0;
    // Sets the maximum number of connections to the origin.
    virtual HRESULT SetModeValue(std::int32_t value, std::int32_t ignored) = 0;
    virtual HRESULT SetConnectionBudget(std::int32_t budget) = 0;
    // Each sets a header of the requests to the origin.
    virtual HRESULT SetCookie(tagSTRING cookie) = 0;
    virtual HRESULT SetIfModifiedSince(tagSTRING time) = 0;

    virtual HRESULT GetOriginUrl(IStringSetter* url, IStringSetter* ignored) = 0;
    // Stores why the task failed: an error of its files from 10001 on, a code of its sources, or 9999.
    virtual HRESULT GetResultCode(std::int32_t* code) = 0;
    // Stores the bytes that came from the origin, as counted at completion.
    virtual HRESULT GetOriginBytes(std::uint64_t* bytes) = 0;
    // Each passes 20 bytes, or returns E_FAIL while the id is unknown. GetCid then has it computed early.
    virtual HRESULT GetGcid(IStringSetter* gcid) = 0;
    virtual HRESULT GetCid(IStringSetter* cid) = 0;
    virtual HRESULT GetLastModified(IStringSetter* time) = 0;
    virtual HRESULT GetTaskInfo(task_info* info) = 0;
    virtual HRESULT GetFilePath(IStringSetter* path) = 0;
};

struct IP2spTask2 : IP2spTask {
    static constexpr guid iid = "{23C53631-F7C7-4A68-969D-FD8F0C40A4A8}"_guid;

    virtual HRESULT GetSourceStatistics(source_statistics* statistics) = 0;
    // With 1, which is the default, the sources may name the file.
    virtual HRESULT SetNameFromSources(std::int32_t enabled) = 0;
    virtual HRESULT GetHubFlag(std::uint8_t* flag) = 0;
};

struct IP2spTask3 : IP2spTask2 {
    static constexpr guid iid = "{E30BB45C-8CD9-4530-811E-A54237BB80B7}"_guid;

    virtual HRESULT SetUserAgent(tagSTRING agent) = 0;
    // Sets the flag of the origin (`which` is 0) or of all other resources (1).
    virtual HRESULT SetResourcesFlag(std::uint32_t which, bool flag) = 0;
    // Any value but 0 also selects the second hub.
    virtual HRESULT SetPeerValue(std::int32_t value) = 0;
};

struct IP2spTask4 : IP2spTask3 {
    static constexpr guid iid = "{2DFC19F7-463C-4145-BCDF-9A00281806EC}"_guid;

    virtual HRESULT GetOriginResource(IResource** origin) = 0;
    // The name that the finished file is to get. The getter passes the file's name while none is set.
    virtual HRESULT SetForcedName(tagSTRING name) = 0;
    virtual HRESULT GetForcedName(IStringSetter* name) = 0;
};

struct IP2spTask5 : IP2spTask4 {
    static constexpr guid iid = "{C20B0285-06C5-44EE-B65C-4FA8A113367A}"_guid;

    // Starts the next run of a task that has ended. While it has not, that fails with E_FAIL, except on the
    // frame thread, where the next run follows the end.
    virtual HRESULT Restart() = 0;
    // As the forced name, but of lower rank.
    virtual HRESULT SetAlternativeName(tagSTRING name) = 0;
    virtual HRESULT GetAlternativeName(IStringSetter* name) = 0;
    // Sets a byte that the progress file keeps for the report to the hub.
    virtual HRESULT SetDataFileByte(std::int32_t value) = 0;
};

struct IP2spTask6 : IP2spTask5 {
    static constexpr guid iid = "{D46BBAB3-FCF9-49E0-B209-2AB380EA40A8}"_guid;

    // Passes the file extension that the hub has named, or an empty text.
    virtual HRESULT GetHubExtension(IStringSetter* extension) = 0;
};

struct IP2spTask7 : IP2spTask6 {
    static constexpr guid iid = "{079AA1D2-4FE0-43DC-A0AE-1B01F338D01A}"_guid;

    // Stores 0 before the origin is tried, 1 while it is, 2 once it delivers and 3 when it has failed.
    virtual HRESULT GetOriginStatus(std::int32_t* status) = 0;
    // Stores 0 during the search, 1 if the hub knows the file, 2 if it does not and 3 without a search; and
    // the number of sources besides the origin.
    virtual HRESULT GetSearchStatus(std::int32_t* status, std::int32_t* source_count) = 0;
};

#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

struct IDataPipe;
struct ISubTask;

// Receives what happens during the run of one task, on the frame thread. Results are ignored.
struct IP2spTaskEvents : IUnknown {
    static constexpr guid iid = "{4D41A49C-6BC3-4187-8762-783236EBCA30}"_guid;

    virtual HRESULT OnPipeCreated(IDataPipe* pipe) = 0;
    virtual HRESULT OnPipeClosed(IDataPipe* pipe) = 0;
    virtual HRESULT OnSubTaskCreated(ISubTask* sub_task) = 0;
    virtual HRESULT OnSubTaskClosed(ISubTask* sub_task) = 0;
    virtual HRESULT OnFileCreated(tagSTRING path, std::uint64_t file_size) = 0;
    // The first bytes were written.
    virtual HRESULT OnFileSize(std::uint64_t file_size) = 0;
    // The download starts over.
    virtual HRESULT OnContentReset() = 0;
    // An id that the hub has not named is empty.
    virtual HRESULT OnHubResult(std::uint32_t resource_count, std::uint64_t file_size, tagSTRING cid,
                                tagSTRING gcid, tagSTRING bcids, std::uint32_t bcid_count,
                                std::uint32_t block_value) = 0;
    // `answer` is null if none came.
    virtual HRESULT OnHubFailed(IUnknown* answer) = 0;
};

struct IP2spTaskEvents2 : IP2spTaskEvents {
    static constexpr guid iid = "{6B2FF57E-A373-4553-BA08-4D1B422992EB}"_guid;

    virtual HRESULT OnReserved() = 0;
};

// A sink of task events may also implement this.
struct IP2spTaskEventsEx : IUnknown {
    static constexpr guid iid = "{C025F909-C558-487C-8E22-20857BA35D45}"_guid;

    // The download must be carried on from this URL, by the kind of task that can serve it.
    virtual HRESULT OnSwitchTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                                 tagSTRING name, tagSTRING_ARRAY more_urls) = 0;
};

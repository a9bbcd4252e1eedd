#pragma once

#include "interfaces/com/unknown.h"

struct IDispatcherBridge;
struct IErrorCorrect;
struct IPriorityRangesGetter;
struct ITaskInfoForDispatcher;
struct IUndownloadRangesGetter;

// The range dispatcher's service. Call it on the frame thread.
struct IDownloadDispatcher : IUnknown {
    static constexpr guid iid = "{91453857-E5CB-4C2F-B0C5-74F961850055}"_guid;

    // Creates the dispatcher of one task, which holds a reference to each of the four interfaces.
    virtual HRESULT CreateTaskDispatcher(IErrorCorrect* error_correct, IPriorityRangesGetter* priority_ranges,
                                         IUndownloadRangesGetter* undownload_ranges,
                                         ITaskInfoForDispatcher* task_info, IDispatcherBridge** bridge) = 0;
};

// Adds the figures and limits of all tasks together.
struct IDownloadDispatcher2 : IDownloadDispatcher {
    static constexpr guid iid = "{B3A1E6D7-48F2-4C90-A5B8-1D7F03C9E264}"_guid;

    virtual HRESULT GetTotalDownloadSpeed(std::int32_t* bytes_per_second) = 0;
    virtual HRESULT SetGlobalConnectionLimit(std::int32_t limit) = 0;
    virtual HRESULT SetSynConnectionLimit(std::int32_t limit) = 0;
    virtual HRESULT SetGlobalTcpConnectionLimit(std::int32_t limit) = 0;
    virtual HRESULT SetGlobalUdtConnectionLimit(std::int32_t limit) = 0;
};

#pragma once

#include "interfaces/com/string_setter.h"

// How many sources a task has, and what they have delivered.
struct [[gnu::packed]] source_statistics {
    std::uint8_t server_count;
    std::uint8_t delivering_server_count;
    std::uint8_t peer_module[100]; // filled by the peer module
    std::uint64_t server_bytes;
    std::uint64_t total_bytes;
};
static_assert(sizeof(source_statistics) == 118);

enum task_type : std::int32_t { ORDINARY_TASK = 0, BT_TASK = 1, EMULE_TASK = 2 };

// What the range dispatcher may ask about a task. Call it on the frame thread.
struct ITaskInfoForDispatcher : IUnknown {
    static constexpr guid iid = "{03F91861-E5C3-46E8-B2BD-F654A45CCA73}"_guid;

    virtual HRESULT GetTaskType(std::int32_t* type) = 0;
    virtual HRESULT GetUrl(IStringSetter* url) = 0;
    // Each passes 20 bytes, or returns S_FALSE while the id is unknown.
    virtual HRESULT GetCid(IStringSetter* cid) = 0;
    virtual HRESULT GetGcid(IStringSetter* gcid) = 0;
    virtual HRESULT GetFilePath(IStringSetter* path) = 0;
    virtual HRESULT GetSourceStatistics(source_statistics* statistics) = 0;
    virtual HRESULT GetCdnThreshold(std::int32_t* threshold) = 0;
};

#pragma once

#include "interfaces/com/unknown.h"

// A source of a download, as a pointer to its interface.
using resource_handle = std::intptr_t;

struct tagRESOURCE_ARRAY {
    std::uint32_t count = 0;
    const resource_handle* items = nullptr;
};

// Receives a list of resources, as IStringSetter receives a string. The sender keeps the references to them.
struct IResourcesSetter : IUnknown {
    static constexpr guid iid = "{D51BF16A-CC6B-4199-9483-2DDB7C2F2AFA}"_guid;

    virtual HRESULT SetResources(std::uint32_t count, const resource_handle* resources) = 0;
};

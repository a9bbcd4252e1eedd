#pragma once

#include "interfaces/com/unknown.h"

struct IDataPipe;

// An optional interface of a task's dispatcher. The built-in one does not have it.
struct IDispatcherPipeSwap : IUnknown {
    static constexpr guid iid = "{C1D402AD-E6F9-4F13-8289-1AF8C5B81380}"_guid;

    // Puts the new pipe in the place of the old one, with its assignment.
    virtual HRESULT SwapPipe(IDataPipe* old_pipe, IDataPipe* new_pipe) = 0;
};

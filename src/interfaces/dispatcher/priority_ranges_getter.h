#pragma once

#include "interfaces/dispatcher/ranges_setter.h"

// Tells the dispatcher which ranges of a task to fetch before all others.
struct IPriorityRangesGetter : IUnknown {
    static constexpr guid iid = "{E612FF4A-38E3-4591-AE84-EF17A38D6D77}"_guid;

    virtual HRESULT GetPriorityRanges(IRangesSetter* setter) = 0;
};

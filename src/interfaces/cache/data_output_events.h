#pragma once

#include "interfaces/com/unknown.h"

// Wakes a writer that was refused because the disk cache is full. Called on the frame thread.
struct IDataOutputEvents : IUnknown {
    static constexpr guid iid = "{A13ED5C4-F4FB-4C11-AC07-D5FD6350556E}"_guid;

    // Signals that writing may go on. The writer asks again, and waits again if others took the room.
    virtual HRESULT OnWritable() = 0;
};

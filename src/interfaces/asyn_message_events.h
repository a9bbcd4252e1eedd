#pragma once

#include "interfaces/unknown.h"

// Receives messages. Each one arrives exactly once: delivered on the frame thread, or cancelled on the thread
// that cancels it. Only what is on its way to a sink that stays registered when the frame has stopped is
// lost. The object and the argument may carry pointers.
struct IAsynMessageEvents : IUnknown {
    static constexpr guid iid = "{E0913DE3-B289-4A4D-A244-8D90D67A4B68}"_guid;

    virtual HRESULT OnMessage(std::uint32_t type, std::intptr_t object, std::intptr_t argument) = 0;
    virtual HRESULT OnMessageCanceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) = 0;
};

#pragma once

#include "interfaces/com/unknown.h"

// Receives messages. Each message is either delivered on the frame thread or cancelled on the cancelling
// thread, exactly once. The exception: messages still queued for a registered sink after the frame has
// stopped are lost. The object and the argument may carry pointers.
struct IAsynMessageEvents : IUnknown {
    static constexpr guid iid = "{E0913DE3-B289-4A4D-A244-8D90D67A4B68}"_guid;

    virtual HRESULT OnMessage(std::uint32_t type, std::intptr_t object, std::intptr_t argument) = 0;
    virtual HRESULT OnMessageCanceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) = 0;
};

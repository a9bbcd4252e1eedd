#pragma once

#include "interfaces/com/unknown.h"

// Called on the frame thread when a timer set for this sink is due.
struct IAsynTimerEvents : IUnknown {
    static constexpr guid iid = "{066765B7-E6C5-4A3C-BB69-E75AA440946F}"_guid;

    virtual HRESULT OnTimer(std::uint32_t timer_id) = 0;
};

#pragma once

#include "platform/threads/clock.h"

// Makes the tick, and with it every timer and timeout, run `rate` times as fast while it exists. Declare it
// before the frame, so that the rate never changes while one runs.
class fast_clock {
public:
    explicit fast_clock(std::uint32_t rate) { platform::set_clock_rate(rate); }
    ~fast_clock() { platform::set_clock_rate(1); }
    fast_clock(const fast_clock&) = delete;
    fast_clock& operator=(const fast_clock&) = delete;
};

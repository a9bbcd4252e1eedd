#pragma once

#include "platform/threads/clock.h"

#include <optional>

namespace wendle {

// Spaces out a recurring piece of work by an interval in milliseconds.
class last_tick_wrapper {
public:
    explicit last_tick_wrapper(std::uint32_t interval) : interval_(interval) {}

    // Returns true if the interval has passed since the last touch. The very first call also does, and counts
    // as a touch.
    bool due() {
        if (last_tick_) return platform::tick64() - *last_tick_ >= interval_;
        touch();
        return true;
    }
    void touch() { last_tick_ = platform::tick64(); }

private:
    const std::uint32_t interval_;
    std::optional<std::uint64_t> last_tick_;
};

} // namespace wendle

#pragma once

#include "download/dispatcher/last_tick_wrapper.h"

#include <array>
#include <cstdint>

namespace wendle {

// How congested the local network has been of late. Another program reports that through the statistics data,
// as a sample of 1 (moderate) or 2 (severe); the last ten samples count, the newer ones more.
class network_condition {
public:
    // Returns the reported value without consuming it; 0 if there is none.
    static std::int64_t get_autonomous_lan();

    // Consumes the reported value, unless the last one was taken less than two seconds ago.
    void poll();
    // Clears both flags until the next sample.
    void clear_flags() { score_ = 0; }

    bool network_moderate() const { return score_ >= moderate_score && !network_severe(); }
    bool network_severe() const { return score_ >= severe_score; }
    // Returns by how many milliseconds connects should be put off.
    std::uint32_t lan_delay() const;

private:
    static constexpr std::uint32_t moderate_score = 30;
    static constexpr std::uint32_t severe_score = 60;

    std::array<std::uint8_t, 10> lan_history_{}; // oldest first
    std::uint32_t score_ = 0;
    last_tick_wrapper poll_clock_{2000};
};

} // namespace wendle

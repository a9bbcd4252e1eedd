#pragma once

#include "download/dispatcher/speed/speed.h"

namespace wendle {

// Estimates the link's bandwidth by the highest total download speed seen.
class bandwidth_detector {
public:
    // Takes a speed in bytes per second. An unknown one changes nothing.
    void record_peak(std::int32_t speed) { peak_ = std::max(peak_, speed); }
    // Returns unknown_speed until a speed has been recorded.
    std::int32_t peak() const { return peak_; }

private:
    std::int32_t peak_ = unknown_speed;
};

} // namespace wendle

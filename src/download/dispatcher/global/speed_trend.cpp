#include "download/dispatcher/global/speed_trend.h"

#include <cstdlib>

namespace wendle {

speed_trend trend_between(std::int32_t previous, std::int32_t latest) {
    // A change counts if it is large, or if it is noticeable and a large share of the speed.
    constexpr std::int64_t large = 50 * 1024;
    constexpr std::int64_t noticeable = 15 * 1024;
    constexpr std::int64_t large_percent = 15;

    if (previous <= 0 || latest < 0) return speed_trend::unknown;
    if (latest == 0) return speed_trend::falling;
    const std::int64_t change = std::abs(latest - previous);
    if (change < large && (change < noticeable || change * 100 < previous * large_percent))
        return speed_trend::steady;
    return latest > previous ? speed_trend::rising : speed_trend::falling;
}

} // namespace wendle

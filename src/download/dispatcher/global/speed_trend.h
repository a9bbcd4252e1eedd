#pragma once

#include <cstdint>

namespace wendle {

enum class speed_trend { unknown, rising, falling, steady };

// Returns the trend between the speeds of two periods, in bytes per second; -1 is an unknown speed.
speed_trend trend_between(std::int32_t previous, std::int32_t latest);

} // namespace wendle

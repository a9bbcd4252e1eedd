#pragma once

#include <chrono>
#include <cstdint>

namespace platform {

// Returns the real time that this many ticks take at the current clock rate. It is rounded up, so that the
// tick has advanced by at least `ticks` after a wait of this length.
std::chrono::nanoseconds real_duration(std::uint32_t ticks);

} // namespace platform

#pragma once

#include <chrono>

// How long a test waits for what must come until that counts as missing, also on a busy machine.
inline constexpr std::chrono::seconds patience{240};

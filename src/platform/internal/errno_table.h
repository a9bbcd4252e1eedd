// The one place where errno turns into the system's error numbers. For this layer's own sources only.
#pragma once

#include <cstdint>

namespace platform {

std::uint32_t file_error(int errno_value);
std::uint32_t socket_error(int errno_value);

// Leaves the number for the current errno in last_error() and returns false.
bool fail_with_file_error();

// Leaves the reason in last_error() and returns whether there was none.
bool report(std::uint32_t error);

} // namespace platform

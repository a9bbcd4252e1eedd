// The only translation from errno to the system's error codes. Private to the platform layer.
#pragma once

#include <cstdint>

namespace platform {

std::uint32_t file_error(int errno_value);
std::uint32_t socket_error(int errno_value);

// Sets last_error() from the current errno and returns false.
bool fail_with_file_error();

// Returns true for no_error; otherwise sets last_error() and returns false.
bool report(std::uint32_t error);

} // namespace platform

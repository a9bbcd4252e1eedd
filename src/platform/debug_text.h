#pragma once

#include <string_view>

namespace platform {

// A line for developers: it goes to the system's log, at the lowest level, and is lost where nobody keeps
// one.
void write_debug_text(std::string_view text);

} // namespace platform

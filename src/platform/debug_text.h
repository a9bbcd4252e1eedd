#pragma once

#include <string_view>

namespace platform {

// Writes a line for developers to the system log, at the lowest priority. It is dropped if there is no log.
void write_debug_text(std::string_view text);

} // namespace platform

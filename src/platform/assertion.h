// Aborting the process after a failed assertion.
#pragma once

#include <string_view>

namespace platform {

// A crash reporter's hook, called with the text of a failed assertion before the process aborts. It must not
// rely on the heap or on any lock.
using crash_filter = void (*)(const char* text);

// Installs the filter and returns the previous one.
crash_filter set_crash_filter(crash_filter filter);

// Calls the crash filter, writes the text to standard error and aborts.
[[noreturn]] void fail(std::string_view text);

} // namespace platform

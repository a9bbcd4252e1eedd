// The end of a process that found itself in an impossible state.
#pragma once

#include <string_view>

namespace platform {

// Sees the text of a failed assertion before the process ends. It is a crash reporter's hook: it must not
// count on the heap or on any lock.
using crash_filter = void (*)(const char* text);

// Returns the filter that was there before.
crash_filter set_crash_filter(crash_filter filter);

// Calls the crash filter, writes the text to standard error and aborts.
[[noreturn]] void fail(std::string_view text);

} // namespace platform

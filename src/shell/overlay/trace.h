// Lines for developers. There would be several for every file that the user looks at, so they are only
// written while the environment has NORVEK_TRACE.
#pragma once

#include <string>
#include <string_view>

namespace olbrisk {

// Returns true if trace() writes anything. Asked before a costly line is made.
bool is_tracing();

void trace(std::string_view text); // writes "olbrisk- ", then the text

// Returns an object's address as the lines show it: "[7ffe12345678] ".
std::string address_of(const void* object);

} // namespace olbrisk

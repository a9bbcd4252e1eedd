// Other running processes of this program.
#pragma once

#include <cstdint>

namespace platform {

// Returns true if the process runs another copy of this program, or one of which a file was replaced since it
// was loaded, as by an update.
bool runs_other_files(std::int32_t process);

// Asks a process to quit, as a log-off does.
void request_quit(std::int32_t process);

} // namespace platform

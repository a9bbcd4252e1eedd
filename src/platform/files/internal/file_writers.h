// Finding out whether a file is being written. Private to the platform layer.
#pragma once

#include "platform/files/internal/share_table.h"

namespace platform {

// Returns true if any program has the file open for writing, also one that knows nothing of share modes.
// Returns false if that cannot be determined.
bool has_writers(entry_name file);

} // namespace platform

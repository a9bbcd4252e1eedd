// Copying what is in a file. For this layer's own sources only.
#pragma once

#include "platform/file_object.h"

namespace platform {

// Before a source goes, its copy must be all that it was, and on the disk.
enum class purpose { copy, move };

// Leaves a whole copy under a name that was free, or nothing.
std::uint32_t make_copy(file_object& source, entry_name target, purpose why,
                        const copy_progress& progress = {});

// A link that leads where the other one does.
std::uint32_t copy_link(entry_name link, entry_name target);

} // namespace platform

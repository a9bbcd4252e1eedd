// Copying what is in a file. For this layer's own sources only.
#pragma once

#include "platform/file_object.h"

#include <string>

namespace platform {

// A single copy is on the disk when it is made; a tree is flushed at once. Before a source goes, its copy
// must also be all that it was.
enum class purpose { tree, copy, move };

// For a copy that is not whole yet: nobody must take half of one for a user's own, not even when this process
// ends in the middle. Such names are never synced, and each is given out once.
std::string spare_name();

// Leaves a whole copy under a name that was free, or nothing.
std::uint32_t make_copy(file_object& source, entry_name target, purpose why,
                        const copy_progress& progress = {});

// A link that leads where the other one does.
std::uint32_t copy_link(entry_name link, entry_name target);

} // namespace platform

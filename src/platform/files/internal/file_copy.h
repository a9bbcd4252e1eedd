// Copying what is in a file. For this layer's own sources only.
#pragma once

#include "platform/files/internal/file_object.h"

#include <string>

namespace platform {

// What a copy is made for, and so what is true of it when make_copy returns.
enum class purpose {
    tree, // it has the content and the time of its source; the whole tree is flushed later
    copy, // it is on the disk, too
    move, // and it has the rights of its source, which is deleted next and was not written meanwhile
};

// A new name for a copy that is not whole yet. Such names are never synced, so nobody takes half a file for
// the user's own, not even when this process ends in the middle.
std::string spare_name();

// Leaves a whole copy under a name that was free, or nothing.
std::uint32_t make_copy(file_object& source, entry_name target, purpose why,
                        const copy_progress& progress = {});

// Makes a link that leads where the other one does.
std::uint32_t copy_link(entry_name from, entry_name to);

} // namespace platform

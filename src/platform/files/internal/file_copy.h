// Copying a file's content. Private to the platform layer.
#pragma once

#include "platform/files/internal/file_object.h"

#include <string>
#include <string_view>

namespace platform {

// The purpose of a copy, which decides what make_copy guarantees.
enum class purpose {
    tree, // has the source's content and write time; the whole tree is flushed later
    copy, // is also flushed to disk
    move, // also has the source's group and permissions, and the source, to be deleted next, is unchanged
};

// Returns a new temporary name for an incomplete copy. Such names are never synced, so a partial file is not
// mistaken for the user's, even after a crash.
std::string temporary_name();
// Returns one in the same folder as `name`.
std::string temporary_beside(std::string_view name);

// Creates a complete copy under an unused name, or leaves nothing. Returns 0 or an error code.
std::uint32_t make_copy(file_object& source, entry_name target, purpose why,
                        const copy_progress& progress = {});

// Creates a symbolic link with the same target as `from`. Returns 0 or an error code.
std::uint32_t copy_link(entry_name from, entry_name to);

} // namespace platform

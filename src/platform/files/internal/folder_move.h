// Moving a folder that cannot be renamed. Private to the platform layer.
#pragma once

#include "platform/files/internal/share_table.h"

namespace platform {

// Moves a folder within its volume by moving what is in it, or leaves everything where it was. An overlay
// file system cannot rename a folder of a lower layer, but the files in it, which stay the ones that programs
// have open. Returns 0 or an error code: already_exists if `to` exists, and not_same_device for another
// volume.
std::uint32_t move_folder_content(entry_name from, entry_name to);

} // namespace platform

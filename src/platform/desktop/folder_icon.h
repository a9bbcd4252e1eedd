// The icon that file managers show for a folder. The desktop keeps it outside of the folder. It is asked
// through the program `gio`, which hangs when the desktop does, so these functions can take several seconds.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

// Returns the URI of the picture, or the name of the themed icon, that is set for a folder; empty if none is.
// Returns nullopt if the desktop cannot say.
std::optional<std::string> folder_icon(std::string_view folder);

// Sets the URI of the picture; an empty one restores the usual icon. Returns false if the desktop has no such
// icons.
bool set_folder_icon(std::string_view folder, const std::string& picture);

} // namespace platform

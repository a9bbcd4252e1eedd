// The user's own icons, which desktops find by their names in every theme.
#pragma once

#include <string_view>

namespace platform {

// Adds the pictures in a folder that is built like a theme's: "16x16\emblems\NAME.png", and so on.
bool add_theme_icons(std::string_view folder);

// Removes the pictures that have the same names as those in the folder.
bool remove_theme_icons(std::string_view folder);

} // namespace platform

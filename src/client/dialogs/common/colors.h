// Colours that can be read on the desktop's palette, whether it is light or dark.
#pragma once

#include <QPalette>

namespace client {

bool is_dark(const QPalette& palette);

// Returns the red of errors, lightened on a dark background.
QColor error_color(const QPalette& palette);

// Returns the colour of links, which few dark palettes set.
QColor link_color(const QPalette& palette);

} // namespace client

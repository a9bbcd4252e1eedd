#include "client/dialogs/common/colors.h"

namespace client {

bool is_dark(const QPalette& palette) {
    return palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
}

QColor error_color(const QPalette& palette) {
    // The light red has a contrast of at least 4.5 to 1 on backgrounds up to a grey of 60.
    return is_dark(palette) ? QColor(255, 128, 128) : QColor(255, 0, 0);
}

QColor link_color(const QPalette& palette) {
    return is_dark(palette) ? QColor(108, 182, 245) : palette.color(QPalette::Link);
}

} // namespace client

/*
 * Copies parts of one picture to the caller's painter: the public methods choose the parts, and
 * draw() turns their coordinates into the picture's own pixels.
 */
#include "client/notice/notice_skin.h"

#include <QPainter>

namespace client {

void notice_skin::draw_background(QPainter& painter, int actual_height) const {
    constexpr int border = 8, middle = height - 2 * border;
    // A popup 116 high has a middle of 100, over which the picture's 71 middle rows are stretched.
    const int actual_middle = actual_height - 2 * border;
    draw(painter, {0, 0, width, border}, {0, 0, width, border});
    draw(painter, {0, border, width, actual_middle}, {0, border, width, middle});
    draw(painter, {0, border + actual_middle, width, border}, {0, border + middle, width, border});
    // Drawn last and apart from the middle, so that it keeps its size at any height.
    draw(painter, {2, 2, 28, 32}, {235, 1, 28, 32});
}

void notice_skin::draw_close_button(QPainter& painter, button state) const {
    // The states lie side by side in the order of the enum, at x 232, 254 and 276.
    const QPoint place(232 + static_cast<int>(state) * button_size.width(), 40);
    draw(painter, {{0, 0}, button_size}, {place, button_size});
}

void notice_skin::draw(QPainter& painter, const QRect& target, const QRect& part) const {
    const qreal ratio = picture_.devicePixelRatio(); // a part is measured in the picture's own pixels
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawPixmap(target, picture_,
                       QRectF(part.topLeft() * ratio, QSizeF(part.size()) * ratio).toRect());
}

} // namespace client

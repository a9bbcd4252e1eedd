/*
 * Takes the task bar's edge from the difference between screen and work area, and computes from it
 * where a popup is after a number of steps.
 */
#include "client/notice/slide_path.h"

namespace client {

slide_path::slide_path(const QRect& screen, const QRect& work_area, const QSize& popup)
    : work_area_(work_area), popup_(popup), edge_(task_bar_edge(screen, work_area)) {}

slide_path::edge slide_path::task_bar_edge(const QRect& screen, const QRect& work_area) {
    if (work_area.width() < screen.width())
        return work_area.left() == screen.left() ? edge::right : edge::left;
    if (work_area.height() < screen.height() && work_area.top() != screen.top()) return edge::top;
    // Also the answer if the work area fills the whole screen.
    return edge::bottom;
}

int slide_path::distance() const {
    return edge_ == edge::top || edge_ == edge::bottom ? popup_.height() : popup_.width();
}

int slide_path::steps() const {
    // Rounded up, so that the last step shows the whole popup: 87 pixels take 3 steps, 230 take 8.
    return (distance() + step - 1) / step;
}

QRect slide_path::at(int steps) const {
    const int moved = steps * step;
    // QRect's right() and bottom() are the last pixels inside, hence the 1.
    const int right = work_area_.right() + 1, bottom = work_area_.bottom() + 1;
    // The final corner; the edge then replaces the one coordinate that moves.
    QPoint place(right - popup_.width(), bottom - popup_.height());
    switch (edge_) {
    case edge::top: place.setY(work_area_.top() - popup_.height() + moved); break;
    case edge::left: place.setX(work_area_.left() - popup_.width() + moved); break;
    case edge::right: place.setX(right - moved); break;
    case edge::bottom: place.setY(bottom - moved); break;
    }
    return {place, popup_};
}

} // namespace client

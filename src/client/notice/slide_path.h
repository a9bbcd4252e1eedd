// The way of a popup out of the task bar.
#pragma once

#include <QRect>

namespace client {

// The positions of a popup between its hidden start behind the task bar and the corner of the work area.
class slide_path {
public:
    static constexpr int step = 29; // pixels

    slide_path(const QRect& screen, const QRect& work_area, const QSize& popup);

    int steps() const; // from the start to the end position
    // Returns the popup's place after so many steps. Only what is inside the work area is meant to be seen.
    QRect at(int steps) const;
    // Returns the time of one step if the whole way is to take this long.
    int step_time(int whole_time) const { return whole_time / (distance() / step); }

private:
    enum class edge { top, left, right, bottom };

    static edge task_bar_edge(const QRect& screen, const QRect& work_area);
    int distance() const;

    QRect work_area_;
    QSize popup_;
    edge edge_;
};

} // namespace client

/*
 * Checks where a popup starts and ends when it slides out of a task bar at each edge of the
 * screen, or without one. The bar is given by what the work area lacks of the screen.
 */
#include "client/notice/slide_path.h"

#include <gtest/gtest.h>
#include <ostream>

namespace {

using client::slide_path;

constexpr QRect screen(1000, 0, 800, 600); // to the right of another one

TEST(slide_path, leads_out_of_the_task_bar) {
    // A step is 29 pixels. From below that makes 87 / 29 = 3 steps. From the side 230 pixels need
    // 8 steps, which cover 232, so the popup stops 2 pixels away from the bar: 1770 - 232 = 1538.
    const struct {
        const char* task_bar;
        QRect work_area;
        QPoint start, end;
        int steps, step_time;
    } cases[] = {
        {"bottom", {1000, 0, 800, 570}, {1570, 570}, {1570, 483}, 3, 33},
        {"none", screen, {1570, 600}, {1570, 513}, 3, 33},
        {"top", {1000, 30, 800, 570}, {1570, -57}, {1570, 30}, 3, 33},
        {"right", {1000, 0, 770, 600}, {1770, 513}, {1538, 513}, 8, 14},
        {"left", {1030, 0, 770, 600}, {800, 513}, {1032, 513}, 8, 14},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.task_bar);
        const QSize popup(230, 87);
        const slide_path path(screen, c.work_area, popup);
        EXPECT_EQ(path.at(0), QRect(c.start, popup));
        EXPECT_FALSE(path.at(0).intersects(c.work_area));
        EXPECT_EQ(path.steps(), c.steps);
        EXPECT_EQ(path.at(c.steps), QRect(c.end, popup));
        EXPECT_TRUE(c.work_area.contains(path.at(c.steps)));
        EXPECT_EQ(path.step_time(100), c.step_time);
    }
}

} // namespace

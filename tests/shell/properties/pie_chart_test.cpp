/*
 * Draws the pie chart at several sizes and shares and compares the colour in nearly every
 * direction with the one expected there. The directions close to the two borders between the
 * colours are left out, since lines may be drawn there.
 */
#include "shell/properties/pie_chart.h"

#include "client/offscreen_application.h"

#include <QtMath>
#include <gtest/gtest.h>

namespace pellory {
namespace {

// Returns the colour halfway from the chart's centre to its edge, in a direction in degrees.
QColor color_at(const QImage& chart, double direction) {
    const double x = std::cos(qDegreesToRadians(direction)), y = std::sin(qDegreesToRadians(direction));
    const double half_width = chart.width() / 2.0, half_height = chart.height() / 2.0;
    // The distance from the centre to the edge of the ellipse that fills the picture. At 240 x 80
    // pixels and 90 degrees it is 40, so the point lies 20 above the centre, at (120, 20). The
    // height is subtracted because rows count downwards.
    const double to_edge = 1 / std::hypot(x / half_width, y / half_height);
    return chart.pixelColor(qRound(half_width + x * to_edge / 2), qRound(half_height - y * to_edge / 2));
}

TEST(pie_chart, shows_the_used_part_counter_clockwise_from_three_o_clock) {
    const offscreen_application application;
    const QSize sizes[] = {{120, 120}, {240, 80}, {80, 240}};
    const struct {
        // Shares outside 0 to 100 are expected to be drawn as the nearest limit.
        int percent, shown;
    } cases[] = {{-1, 0},  {0, 0},   {10, 10}, {25, 25},   {35, 35},
                 {50, 50}, {90, 90}, {99, 99}, {100, 100}, {250, 100}};
    for (const QSize size : sizes)
        for (const auto& [percent, shown] : cases) {
            CPieChart chart;
            chart.resize(size);
            chart.SetUsedShare(percent);
            const QImage picture = chart.grab().toImage();
            // One percent is 3.6 degrees, so 35 percent end at 126 and the directions from 120 to
            // 132 are skipped.
            const double border = shown * 3.6;
            constexpr int outline = 6; // in degrees
            for (int direction = outline; direction <= 360 - outline; ++direction)
                if (std::abs(direction - border) > outline) {
                    ASSERT_EQ(color_at(picture, direction), direction < border ? used_color : free_color)
                        << percent << "% at " << direction << " degrees of " << size.width() << " pixels";
                }
        }
}

} // namespace
} // namespace pellory

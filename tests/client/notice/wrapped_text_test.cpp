/*
 * Checks how wrapped_text breaks, cuts and paints plain text. It measures in two ways: by the
 * height that the text reports, in units of one line, and by the pixels that it paints. Each test
 * first creates an application, which Qt needs for fonts.
 */
#include "client/notice/wrapped_text.h"

#include "client/offscreen_application.h"

#include <QPainter>
#include <gtest/gtest.h>

namespace {

using client::wrapped_text;

constexpr int width = 180, unlimited = 100'000;

int lines(const QString& text, int max_height = unlimited) {
    const int one = wrapped_text("a", {}, width, unlimited).height();
    return wrapped_text(text, {}, width, max_height).height() / one;
}

// Returns how many of the picture's columns and rows the text covers.
QSize painted(const wrapped_text& text) {
    // The picture is much wider than the 180 pixels allowed, so that text which runs over them is
    // seen and not clipped.
    QImage picture(400, 400, QImage::Format_RGB32);
    picture.fill(Qt::white);
    QPainter painter(&picture);
    text.draw(painter, {0, 0});
    QSize extent(0, 0);
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (picture.pixelColor(x, y) != Qt::white) extent = extent.expandedTo({x + 1, y + 1});
    return extent;
}

TEST(wrapped_text, breaks_between_words_and_inside_long_ones) {
    const offscreen_application application;
    // "\r\n" is one break, and the empty line counts: one, two, nothing, four.
    EXPECT_EQ(lines("one\r\ntwo\n\nfour"), 4);
    EXPECT_EQ(lines(QString("w").repeated(10) + ' ' + QString("w").repeated(10)), 2);

    const wrapped_text path("/home/anna/" + QString("m").repeated(234), {}, width, unlimited);
    // Assumes that an m is at least 5 pixels wide: 234 * 5 / 180 gives 6.5 lines as the lower
    // bound.
    EXPECT_GT(path.height(), QFontMetrics(QFont()).height() * 234 * 5 / width);
    EXPECT_LE(painted(path).width(), width);
    EXPECT_LE(painted(path).height(), path.height());
}

TEST(wrapped_text, is_cut_only_above_the_maximum_height) {
    const offscreen_application application;
    const int three_lines = 3 * wrapped_text("a", {}, width, unlimited).height();
    EXPECT_EQ(lines("1\n2\n3", three_lines), 3);
    // The long last line would need many more rows, but the three that fit stay whole.
    EXPECT_EQ(lines("1\n2\n3\n" + QString("4 ").repeated(30'000), three_lines), 3);
    EXPECT_LE(painted({"1\n2\n3\n" + QString("4 ").repeated(30'000), {}, width, three_lines}).width(), width);
}

TEST(wrapped_text, is_plain) {
    const offscreen_application application;
    const auto width_of = [](const QString& text) {
        // Swallowed characters, such as an & taken for a shortcut or tags taken for markup, would
        // leave both widths equal. The | gives even the shortest text something to paint.
        return painted(wrapped_text(text, {}, 400, unlimited)).width();
    };
    EXPECT_GT(width_of("R&D|"), width_of("RD|"));
    EXPECT_GT(width_of("<b></b>|"), width_of("|"));
}

} // namespace

// Paints the screensaver's movie: the halves of the sign glide past each other, and their echoes
// spread over the dark. Everything is painted in greys, which are the indexes of the palette's colours.
#include "companions/screensaver/movie/gif.h"

#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <fstream>
#include <numbers>

namespace {

constexpr QSize screen(960, 540);
constexpr int frame_count = 160;
constexpr std::uint16_t frame_duration = 10; // in hundredths of a second

constexpr double radius = 88; // of the sign's halves
constexpr double gap = 22;    // between them
constexpr double swing = 22;  // how far they move up and down

constexpr struct {
    int grey;
    gif_color color;
} colors[] = {
    {0, {10, 24, 41}},     {60, {24, 62, 102}},    {120, {29, 111, 192}},
    {180, {75, 166, 236}}, {255, {255, 255, 255}},
};

std::array<gif_color, 256> make_palette() {
    std::array<gif_color, 256> palette{};
    for (int grey = 0; grey < 256; ++grey) {
        const auto* const above = std::ranges::find_if(colors + 1, std::end(colors) - 1,
                                                       [&](auto& each) { return each.grey >= grey; });
        const auto &from = above[-1], &to = *above;
        const double share = double(grey - from.grey) / (to.grey - from.grey);
        const auto mix = [&](std::uint8_t a, std::uint8_t b) {
            return static_cast<std::uint8_t>(std::lround(std::lerp(a, b, share)));
        };
        palette[static_cast<std::size_t>(grey)] = {mix(from.color.red, to.color.red),
                                                   mix(from.color.green, to.color.green),
                                                   mix(from.color.blue, to.color.blue)};
    }
    return palette;
}

// Paints both halves around (0, 0), the left one higher by twice the shift.
void paint_sign(QPainter& painter, double size, double shift, double opacity) {
    painter.setOpacity(opacity);
    for (const int side : {-1, 1}) {
        const QPointF centre(side * gap / 2, side * shift);
        QPainterPath half(centre - QPointF(0, size));
        half.arcTo(QRectF(centre - QPointF(size, size), QSizeF(2 * size, 2 * size)), 90, -side * 180);
        painter.drawPath(half);
    }
}

// Paints one moment of the movie, which lasts from 0 to 1 and then repeats.
void paint(QPainter& painter, double time) {
    constexpr int echo_count = 4;
    constexpr double growth = 5;
    const auto shift_at = [](double moment) { return swing * std::cos(2 * std::numbers::pi * moment); };
    std::array<double, echo_count> ages{};
    for (int i = 0; i < echo_count; ++i) ages[i] = std::fmod(time + double(i) / echo_count, 1);
    std::ranges::sort(ages, std::greater());
    for (const double age : ages) {
        const double scale = 1 + growth * age;
        paint_sign(painter, radius * scale, shift_at(time - age) * scale, 0.16 * std::pow(1 - age, 1.5));
    }
    paint_sign(painter, radius, shift_at(time), 1);
}

} // namespace

int main(int, char** arguments) {
    gif movie(screen.width(), screen.height(), make_palette());
    for (int frame = 0; frame < frame_count; ++frame) {
        QImage picture(screen, QImage::Format_Grayscale8);
        picture.fill(0);
        QPainter painter(&picture);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(Qt::white);
        painter.translate(screen.width() / 2.0, screen.height() / 2.0);
        paint(painter, double(frame) / frame_count);
        movie.add_frame({picture.constBits(), std::size_t(picture.sizeInBytes())}, frame_duration);
    }
    std::ofstream file(arguments[1], std::ios::binary);
    file << movie.finish();
    return file.flush() ? 0 : 1;
}

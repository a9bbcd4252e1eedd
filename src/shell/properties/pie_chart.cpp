#include "shell/properties/pie_chart.h"

#include <QPainter>
#include <QPainterPath>
#include <QtMath>
#include <algorithm>
#include <cmath>

namespace pellory {
namespace {

// Returns the area of a shape whose outline of one pixel fills the widget.
QRectF outlined_area(const QWidget& widget) {
    return QRectF(widget.rect()).adjusted(0.5, 0.5, -0.5, -0.5);
}

// Qt measures an ellipse's angles on a circle, which it then stretches. Returns the one that ends up in this
// direction; both are in degrees from 0 to 360.
double angle_before_stretching(const QRectF& ellipse, double direction) {
    const double radians = qDegreesToRadians(direction);
    const double angle = qRadiansToDegrees(
        std::atan2(ellipse.width() * std::sin(radians), ellipse.height() * std::cos(radians)));
    return angle < 0 ? angle + 360 : angle;
}

void draw_sector(QPainter& painter, const QRectF& ellipse, double start, double sweep, QColor color) {
    QPainterPath sector(ellipse.center());
    sector.arcTo(ellipse, start, sweep);
    sector.closeSubpath();
    painter.setBrush(color);
    painter.drawPath(sector);
}

} // namespace

void CPieChart::SetUsedShare(int percent) {
    used_share_ = std::clamp(percent, 0, 100);
    update();
}

void CPieChart::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::black);
    const QRectF ellipse = outlined_area(*this);
    if (used_share_ == 0 || used_share_ == 100) { // one sector is empty, and the other has no straight edges
        painter.setBrush(used_share_ == 0 ? free_color : used_color);
        painter.drawEllipse(ellipse);
        return;
    }
    const double border = angle_before_stretching(ellipse, used_share_ * 3.6);
    draw_sector(painter, ellipse, 0, border, used_color);
    draw_sector(painter, ellipse, border, 360 - border, free_color);
}

void CCheckBtn::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setPen(Qt::black);
    painter.setBrush(color_);
    painter.drawRect(outlined_area(*this));
}

} // namespace pellory

// The picture "taskbar_notify.png", whose parts lie at fixed places.
#pragma once

#include <QPixmap>

class QPainter;

namespace client {

class notice_skin {
public:
    static constexpr int width = 230, height = 87; // of the background
    enum class button { normal, under_mouse, pressed };
    static constexpr QSize button_size{22, 16};

    explicit notice_skin(QPixmap picture) : picture_(std::move(picture)) {}

    // Draws the background with the logo. Of a higher one only the middle is stretched, not its border.
    void draw_background(QPainter& painter, int actual_height) const;
    void draw_close_button(QPainter& painter, button state) const;

private:
    void draw(QPainter& painter, const QRect& target, const QRect& part) const;

    QPixmap picture_;
};

} // namespace client

#pragma once

#include "companions/screensaver/movie_control.h"

#include <QMovie>

namespace glimsave {

// Plays an animated GIF. A click into it is the call "close".
class gif_control final : public movie_control {
public:
    gif_control();

    void set_menu(bool shown) override;
    void set_scale_mode(scale_mode) override {} // there is only one
    void set_movie(const QString& path) override;

private:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent*) override;

    QMovie movie_;
};

} // namespace glimsave

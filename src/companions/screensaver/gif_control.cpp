#include "companions/screensaver/gif_control.h"

#include <QPainter>

namespace glimsave {

gif_control::gif_control() {
    connect(&movie_, &QMovie::updated, this, qOverload<>(&QWidget::update));
}

void gif_control::set_menu(bool shown) {
    setContextMenuPolicy(shown ? Qt::DefaultContextMenu : Qt::NoContextMenu);
}

void gif_control::set_movie(const QString& path) {
    movie_.setFileName(path);
    movie_.start();
}

void gif_control::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawPixmap(rect(), movie_.currentPixmap());
}

void gif_control::mousePressEvent(QMouseEvent*) {
    if (flash_call)
        flash_call(
            R"(<invoke name="close" returntype="xml"><arguments><string>close</string></arguments></invoke>)");
}

} // namespace glimsave

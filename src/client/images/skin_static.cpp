#include "client/images/skin_static.h"

namespace client {

CSkinXStatic::CSkinXStatic(QWidget* parent) : QLabel(parent) {
    setTextFormat(Qt::PlainText);
}

void CSkinXStatic::SetTextColor(const QColor& color) {
    QPalette colors; // without a role of its own, the label follows the desktop's palette
    if (color.isValid()) colors.setColor(QPalette::WindowText, color);
    setPalette(colors);
}

} // namespace client

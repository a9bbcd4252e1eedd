#include "client/images/background_util.h"

#include "client/images/images.h"

#include <QPainter>

namespace client {

bool CBackgroundUtil::LoadBackground(std::string_view file) {
    background_ = file.empty() ? QPixmap() : LoadImageFromFileOrResource(file);
    return file.empty() || !background_.isNull();
}

bool CBackgroundUtil::DrawButtonBar(QPainter& painter, int top) const {
    if (background_.isNull()) return false;
    painter.drawPixmap(0, top, background_);
    return true;
}

} // namespace client

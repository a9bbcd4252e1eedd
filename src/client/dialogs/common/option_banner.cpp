#include "client/dialogs/common/option_banner.h"

#include "client/images/images.h"

namespace client {

void COptionBanner::SetImage(std::string_view file, int width, int height) {
    setFixedSize(width, height);
    file_ = file;
}

void COptionBanner::showEvent(QShowEvent*) {
    if (pixmap().isNull()) setPixmap(LoadImageFromFileOrResource(file_));
}

} // namespace client

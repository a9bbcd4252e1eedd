#include "client/images/images.h"

#include "client/text/conversions.h"
#include "platform/files/path.h"
#include "platform/process/module.h"

#include <QDir>
#include <QFileInfo>
#include <QGuiApplication>
#include <QImageReader>

namespace client {
namespace {

// Returns a null pixmap if there is no such picture. The name gives the format: to detect it, Qt would load
// all of its plugins for pictures, and the libraries that they need.
QPixmap read_picture(const QString& path) {
    if (!QFileInfo::exists(path)) return {};
    QImageReader reader(path, QFileInfo(path).suffix().toLatin1());
    reader.setAutoDetectImageFormat(false);
    return QPixmap::fromImageReader(&reader);
}

} // namespace

QString image_path(std::string_view file) {
    static const QDir images = [] {
        const QString program = to_qstring(platform::native_path(platform::program_path()).value_or(""));
        return QDir(QFileInfo(program).path() + "/Resources/zh-CN/Images");
    }();
    return images.filePath(to_qstring(file));
}

QPixmap LoadImageFromFileOrResource(std::string_view file) {
    const QString path = image_path(file);
    if (qGuiApp->devicePixelRatio() > 1) {
        const QFileInfo name(path);
        // Qt derives the pixel ratio from this form of the name.
        const QString doubled = name.path() + '/' + name.completeBaseName() + "@2x." + name.suffix();
        if (const QPixmap picture = read_picture(doubled); !picture.isNull()) return picture;
    }
    return read_picture(path);
}

QIcon load_icon(std::string_view name) {
    QIcon icon;
    for (const int size : {16, 22, 24, 32, 48, 64, 128})
        icon.addPixmap(read_picture(image_path(std::string(name) + '-' + std::to_string(size) + ".png")));
    return icon;
}

} // namespace client

// The sync folder's own icon.
#include "client/images/images.h"
#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "platform/desktop/file_uri.h"
#include "platform/desktop/folder_icon.h"
#include "platform/files/path.h"
#include "platform/text/text.h"

#include <QStandardPaths>
#include <QThreadPool>

namespace client {
namespace {

// Also recognises the icon of an installation that has moved.
bool is_our_icon(std::string_view icon) {
    return icon.starts_with("file:") && icon.ends_with("/Resources/zh-CN/Images/UserDirectory.png");
}

// One thread, which runs the tasks in their order: the desktop may take seconds to answer.
QThreadPool& icon_thread() {
    static QThreadPool pool;
    pool.setMaxThreadCount(1);
    return pool;
}

bool is_desktop_folder(std::string_view folder) {
    const QString desktop = QStandardPaths::writableLocation(QStandardPaths::DesktopLocation);
    const auto path = platform::from_native_path(to_utf8(desktop));
    return path && platform::equal_ignoring_case(*path, platform::full_path(folder).value_or(""));
}

} // namespace

void WriteFolderDesktopIni(std::string_view folder) {
    if (is_desktop_folder(folder)) return;
    const std::string picture = platform::to_file_uri(to_utf8(image_path("UserDirectory.png")));
    icon_thread().start([folder = std::string(folder), picture] {
        const auto icon = platform::folder_icon(folder);
        if (icon && *icon != picture && (icon->empty() || is_our_icon(*icon)))
            platform::set_folder_icon(folder, picture);
    });
}

void RemoveFolderIcon(std::string_view folder) {
    icon_thread().start([folder = std::string(folder)] {
        const auto icon = platform::folder_icon(folder);
        if (icon && is_our_icon(*icon)) platform::set_folder_icon(folder, "");
    });
    // The program may be about to end, and then a new start replaces it at once.
    constexpr int max_wait = 1000; // ms
    icon_thread().waitForDone(max_wait);
}

} // namespace client

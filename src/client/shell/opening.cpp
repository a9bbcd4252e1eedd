// Opening folders and web pages in the user's programs.
#include "client/shell/activation.h"
#include "client/shell/shell_integration.h"
#include "platform/debug_text.h"
#include "platform/desktop/file_uri.h"
#include "platform/error.h"
#include "platform/files/file_info.h"
#include "platform/files/path.h"
#include "platform/process/start_program.h"
#include "platform/text/text.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <array>

namespace client {
namespace {

bool open_in_desktop(std::string_view folder_or_page) {
    const bool is_started = platform::start_program("xdg-open", std::array{std::string(folder_or_page)});
    take_activation_token(); // the program has inherited it
    if (is_started) return true;
    platform::write_debug_text("xdg-open cannot be started: error " + std::to_string(platform::last_error()));
    return false;
}

} // namespace

void open_folder(std::string_view folder) {
    // A file would be run, or opened by whatever claims its type; nobody has checked what was synced.
    const auto info = platform::get_file_info(folder);
    if (!info || !info->is_directory()) return;
    if (const auto native = platform::native_path(folder)) open_in_desktop(*native);
}

void open_and_select(std::string_view path) {
    open_and_select(path, QDBusConnection::sessionBus());
}

void open_and_select(std::string_view path, const QDBusConnection& bus) {
    const auto native = platform::get_file_info(path) ? platform::native_path(path) : std::nullopt;
    const std::string folder(path.substr(0, path.rfind('\\') + 1));
    if (!native) return;
    if (!bus.isConnected()) return open_folder(folder); // Qt would never report that the call has failed
    QDBusMessage call = QDBusMessage::createMethodCall(
        QStringLiteral("org.freedesktop.FileManager1"), QStringLiteral("/org/freedesktop/FileManager1"),
        QStringLiteral("org.freedesktop.FileManager1"), QStringLiteral("ShowItems"));
    const std::string token = take_activation_token();
    call << QStringList{QString::fromStdString(platform::to_file_uri(*native))}
         << QString::fromStdString(token);
    auto* const answer = new QDBusPendingCallWatcher(bus.asyncCall(call), QCoreApplication::instance());
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, [answer, folder, token] {
        answer->deleteLater();
        if (!answer->isError()) return;
        set_activation_token(token);
        open_folder(folder);
    });
}

bool OpenUrlInBrowser(std::string_view url) {
    const std::string start = platform::to_lower(url.substr(0, 8));
    const bool is_page = start.starts_with("http://") || start.starts_with("https://");
    return is_page && open_in_desktop(url);
}

} // namespace client

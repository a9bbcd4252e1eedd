#include "shell/common/change_signal.h"

#include "interfaces/desktop/shell_names.h"

#include <QDBusMessage>
#include <QStringList>

namespace shell {

void announce_changes(const std::vector<std::string>& paths, const QDBusConnection& bus) {
    QStringList list;
    for (const std::string& path : paths) list += QString::fromStdString(path);
    bus.send(QDBusMessage::createSignal("/example/norvek/Shell", shell_bus_name, "Changed") << list);
}

void NotifyShellFolderChanged() {
    announce_changes({});
    // Qt sends from a thread of its own. When the bus answers, it has the signal.
    constexpr int max_wait = 1000; // ms
    const QString service = "org.freedesktop.DBus";
    QDBusConnection::sessionBus().call(
        QDBusMessage::createMethodCall(service, "/org/freedesktop/DBus", service, "GetId"), QDBus::Block,
        max_wait);
}

} // namespace shell

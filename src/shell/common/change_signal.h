// Telling the file manager's extension that what it shows has changed.
#pragma once

#include <QDBusConnection>
#include <string>
#include <vector>

namespace shell {

// Sends the signal "Changed" (interfaces/desktop/shell_names.h) on a bus, if there is one.
void announce_changes(const std::vector<std::string>& paths,
                      const QDBusConnection& bus = QDBusConnection::sessionBus());

// Announces that the virtual disk has come or gone. The process may end right after this.
void NotifyShellFolderChanged();

} // namespace shell

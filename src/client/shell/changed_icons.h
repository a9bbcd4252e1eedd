// Telling the file manager which of the icons that it shows for synced files have changed.
#pragma once

#include <QDBusConnection>
#include <QTimer>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace client {

// Returns the paths whose icons change with that of `path`: itself, and the folders between it and the root.
std::vector<std::string> paths_up_to_root(std::string_view root, std::string_view path);

// Announces changed icons to the file manager's extension. That knows from a name on the bus, which this owns
// while it exists, that Norvek runs. Without a bus this does nothing.
class changed_icons {
public:
    explicit changed_icons(const QDBusConnection& bus = QDBusConnection::sessionBus());
    changed_icons(const changed_icons&) = delete;
    ~changed_icons();

    // Announces a path and the folders above it soon, together with others.
    void NotifyShellAttributesUpToRoot(std::string_view root, std::string_view path);

private:
    void send();

    QDBusConnection bus_;
    std::set<std::string> paths_; // that wait for the timer
    bool is_everything_ = false;  // in place of them
    QTimer timer_;
};

} // namespace client

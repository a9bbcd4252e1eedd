// The trays that take their icons over D-Bus.
#pragma once

#include <QDBusConnection>
#include <QDBusServiceWatcher>

namespace client {

// Waits for a StatusNotifier tray on the bus.
class status_notifier_watcher : public QObject {
    Q_OBJECT

public:
    explicit status_notifier_watcher(const QDBusConnection& bus, QObject* parent = nullptr);

Q_SIGNALS:
    void appeared(); // once

private:
    Q_SLOT void ask();

    QDBusServiceWatcher service_;
    bool has_appeared_ = false;
};

} // namespace client

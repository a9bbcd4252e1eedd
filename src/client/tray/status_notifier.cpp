/*
 * Asks the D-Bus service that lists tray icons whether a host is registered, and emits appeared()
 * at the first yes. It asks on construction, again when the service registers, and again at the
 * signal for a new host. The answer comes back through the event loop, so a caller can still
 * connect to appeared() after constructing the object.
 */
#include "client/tray/status_notifier.h"

#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>

namespace client {
namespace {

const QString service = QStringLiteral("org.kde.StatusNotifierWatcher"); // also its interface
const QString path = QStringLiteral("/StatusNotifierWatcher");

} // namespace

status_notifier_watcher::status_notifier_watcher(const QDBusConnection& bus, QObject* parent)
    : QObject(parent), service_(service, bus, QDBusServiceWatcher::WatchForRegistration) {
    connect(&service_, &QDBusServiceWatcher::serviceRegistered, this, &status_notifier_watcher::ask);
    // The service lists icons; the tray that shows them is its host, and may start later.
    service_.connection().connect(service, path, service, QStringLiteral("StatusNotifierHostRegistered"),
                                  this, SLOT(ask()));
    ask();
}

void status_notifier_watcher::ask() {
    QDBusMessage call = QDBusMessage::createMethodCall(
        service, path, QStringLiteral("org.freedesktop.DBus.Properties"), QStringLiteral("Get"));
    call.setArguments({service, QStringLiteral("IsStatusNotifierHostRegistered")});
    call.setAutoStartService(false);
    auto* const reply = new QDBusPendingCallWatcher(service_.connection().asyncCall(call), this);
    connect(reply, &QDBusPendingCallWatcher::finished, this, [this, reply] {
        reply->deleteLater();
        const QDBusPendingReply<QDBusVariant> is_registered = *reply;
        // Several questions can be under way at once, so a second yes must not emit again. An
        // error counts as no.
        if (has_appeared_ || is_registered.isError() || !is_registered.value().variant().toBool()) return;
        has_appeared_ = true;
        Q_EMIT appeared();
    });
}

} // namespace client

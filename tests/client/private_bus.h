#pragma once

#include "support/session_bus.h"

#include <QDBusConnection>

// A D-Bus of one test, with Qt's connections to it.
class private_bus : public session_bus {
public:
    // One of any number of connections, each with its own name.
    class connection {
    public:
        connection(const private_bus& bus, const QString& name)
            : bus_(QDBusConnection::connectToBus(QString::fromStdString(bus.address()), name)) {}
        connection(const connection&) = delete;
        ~connection() { QDBusConnection::disconnectFromBus(bus_.name()); }

        QDBusConnection& operator*() { return bus_; }
        QDBusConnection* operator->() { return &bus_; }

    private:
        QDBusConnection bus_;
    };
};

#pragma once

#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <QDBusConnection>

// A D-Bus of one test, which starts none of this machine's services.
class private_bus {
public:
    // One of any number of connections, each with its own name.
    class connection {
    public:
        connection(const private_bus& bus, const QString& name)
            : bus_(QDBusConnection::connectToBus(bus.address_, name)) {}
        connection(const connection&) = delete;
        ~connection() { QDBusConnection::disconnectFromBus(bus_.name()); }

        QDBusConnection& operator*() { return bus_; }
        QDBusConnection* operator->() { return &bus_; }

    private:
        QDBusConnection bus_;
    };

private:
    static constexpr auto settings = R"(<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen>
        <policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/>
        <allow own="*"/></policy></busconfig>)";

    std::string settings_file() const {
        folder_.write("bus.conf", settings);
        return folder_.native() / "bus.conf";
    }

    const scratch_folder folder_;
    running_program daemon_{"dbus-daemon --nofork --print-address 2>/dev/null --config-file=" +
                            settings_file()};
    const QString address_ = QString::fromStdString(daemon_.find_line("unix:")).trimmed();
};

/*
 * Starts a dbus-daemon with a configuration from a scratch folder, and offers the address that it
 * prints.
 */
#pragma once

#include "support/running_program.h"
#include "support/scratch_folder.h"

// A D-Bus of the test's own, which starts none of this machine's services.
class session_bus {
public:
    const std::string& address() const { return address_; }

private:
    static constexpr auto settings = R"(<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen>
        <policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/>
        <allow own="*"/></policy></busconfig>)";

    std::string settings_file() const {
        folder_.write("bus.conf", settings);
        return folder_.native() / "bus.conf";
    }

    std::string read_address() {
        std::string line = daemon_.find_line("unix:");
        if (line.ends_with('\n')) line.pop_back();
        return line;
    }

    // The order of these members is the start-up order: the daemon's command line writes the file
    // into the folder, and the address is read from the daemon's output. In reverse, the daemon
    // ends before its folder is deleted.
    const scratch_folder folder_;
    running_program daemon_{"dbus-daemon --nofork --print-address 2>/dev/null --config-file=" +
                            settings_file()};
    const std::string address_ = read_address();
};

#pragma once

#include "interfaces/servers/command.h"

// Sends commands to one server, one at a time, in order. Frame thread only. Every command must have the type
// that the sender was created for, and its outcome goes to its own events. The sender holds a reference to a
// command until then.
struct ICommandSender : IUnknown {
    static constexpr guid iid = "{FE5F5D7F-88CD-4462-ACF5-694185B3042E}"_guid;

    virtual HRESULT Open() = 0;
    // Drops all commands without an event. The sender can be opened again.
    virtual HRESULT Close() = 0;
    // Fails with E_UNEXPECTED while the same command is waiting or under way.
    virtual HRESULT Send(IUnknown* command, bool at_front) = 0;
    // Drops the command without an event.
    virtual HRESULT Cancel(IUnknown* command) = 0;
};

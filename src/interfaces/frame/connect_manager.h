#pragma once

#include "interfaces/frame/connect_manager_events.h"

// Notifies sinks of every outgoing connect of the frame's sockets. The limits are set through IAsynFrame.
struct IConnectManager : IUnknown {
    static constexpr guid iid = "{5E402C46-EA63-4DCB-85DB-D658A316BDD0}"_guid;

    virtual HRESULT Advise(IConnectManagerEvents* sink) = 0;
    virtual HRESULT Unadvise(IConnectManagerEvents* sink) = 0;
};

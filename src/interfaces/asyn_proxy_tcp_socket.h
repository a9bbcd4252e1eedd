#pragma once

#include "interfaces/asyn_tcp_socket.h"

// A TCP connection through a SOCKS5 proxy.
struct IAsynProxyTcpSocket : IAsynTcpSocket {
    static constexpr guid iid = "{7B5CF205-A4BD-4BE1-B461-75E804266504}"_guid;

    virtual HRESULT ConnectToProxy(IAsynIoOperation* operation) = 0;
};

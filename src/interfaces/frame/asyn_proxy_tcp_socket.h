#pragma once

#include "interfaces/frame/asyn_tcp_socket.h"

// A TCP connection through a SOCKS5 proxy. Connect completes when the proxy has reached the target, whose
// name the proxy resolves; GetPeerAddress returns the proxy's address. After any connect, successful or not,
// the next one needs a Close first.
//
// A negotiation fails with a layer_error, with the system's error for the connect to the proxy or for a send,
// or with 10058 if the proxy hangs up or does not answer within the receive timeout.
struct IAsynProxyTcpSocket : IAsynTcpSocket {
    static constexpr guid iid = "{7B5CF205-A4BD-4BE1-B461-75E804266504}"_guid;

    // Connects to the proxy and logs in, without asking it for a target.
    virtual HRESULT ConnectToProxy(IAsynIoOperation* operation) = 0;
};

#pragma once

#include "interfaces/asyn_tcp_socket.h"

// A TLS client over another TCP socket.
struct IAsynSSLSocket : IAsynTcpSocket {
    static constexpr guid iid = "{4AAE589B-F8FA-489B-BD8E-AF018E0BC083}"_guid;

    virtual HRESULT Handshake(IAsynIoOperation* operation) = 0;
};

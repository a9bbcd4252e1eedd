#pragma once

#include "interfaces/frame/asyn_tcp_socket.h"

// A TLS client over another TCP socket. It carries one request at a time, so a read and a write never
// overlap. Connect completes when the handshake has finished, and no transfer may start before that.
//
// A failed connect of the inner socket completes with that socket's error. Every later end of the stream,
// clean or not, is layer_connection_ended. A failed handshake, as with a refused certificate, is
// layer_aborted, and so is the request that Close interrupts.
struct IAsynSSLSocket : IAsynTcpSocket {
    static constexpr guid iid = "{4AAE589B-F8FA-489B-BD8E-AF018E0BC083}"_guid;

    // Starts the handshake on an inner socket that is connected already. Returns E_FAIL if it cannot be
    // started; the socket is open then, and Close completes the operation.
    virtual HRESULT Handshake(IAsynIoOperation* operation) = 0;
};

// What a TLS socket knows about its server. Every IAsynSSLSocket has this interface.
struct IAsynSSLServerInfo : IUnknown {
    static constexpr guid iid = "{6D0C52B7-91E4-4F3A-A8D6-3B7E15C94F20}"_guid;

    // Sets the host name or dotted address that Handshake checks the certificate against. While it is empty,
    // the certificate must match the inner socket's peer address. Connect uses its own host instead.
    virtual HRESULT SetServerName(std::uint32_t length, const char* name) = 0;

    // Returns S_OK if a Read has reached the server's closing alert, which proves that the stream was not cut
    // short. Returns S_FALSE otherwise, and after Close.
    virtual HRESULT HasClosingAlert() = 0;

    // Makes the next Connect or Handshake offer the session of another TLS socket of this library, which
    // shows the server that both connections come from one client. The other socket must be established by
    // then and have the same server name; otherwise the handshake starts a session of its own, as it does if
    // the server declines. A TLS 1.3 server sends what is needed for this after its handshake, so the other
    // socket must have read something.
    virtual HRESULT ResumeSession(IAsynSSLSocket* other) = 0;
};

#pragma once

#include "interfaces/frame/asyn_io_device.h"

// A TCP connection. Addresses are in network byte order, ports in host byte order.
struct IAsynTcpSocket : IAsynIoDevice {
    static constexpr guid iid = "{35671780-4E44-4563-A330-2876AEE3A5BB}"_guid;

    // Starts connecting. Connects are queued under the frame's limits; a higher priority is preferred.
    virtual HRESULT Connect(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                            std::uint16_t port, std::int32_t priority) = 0;
    virtual HRESULT GetLocalAddress(std::uint32_t* address, std::uint16_t* port) = 0;
    virtual HRESULT GetPeerAddress(std::uint32_t* address, std::uint16_t* port) = 0;
    virtual HRESULT SetSocketParam(std::int32_t receive_timeout) = 0; // milliseconds; -1 for none
    virtual HRESULT SetRecvBufferSize(std::uint32_t size) = 0;
};

// What a socket with a connection of its own, a plain or a SOCKS5 one, knows about the other end.
struct IAsynTcpPeerInfo : IUnknown {
    static constexpr guid iid = "{B3F1486E-27C9-4D05-9A61-E84C0D7F52A3}"_guid;

    // Returns S_OK if the peer has ended its stream or reset the connection, and S_FALSE otherwise. It reads
    // nothing, so it suits a connection that was kept idle.
    virtual HRESULT HasPeerClosed() = 0;
    // Fills in how many of the written bytes the other end's system has not acknowledged yet.
    virtual HRESULT GetBytesUnderWay(std::uint32_t* bytes) = 0;
};

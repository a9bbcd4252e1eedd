#pragma once

#include "interfaces/asyn_io_device.h"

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

#pragma once

#include "interfaces/com/string_setter.h"

struct IAsynIoOperation;

// A listening TCP socket. Open completes when the socket listens, or with the error. A completed Accept
// operation carries the new IAsynTcpSocket as its object.
//
// Through a SOCKS5 proxy, the proxy chooses the address and the port, and there is one connection to accept:
// a further Accept completes with -1. Errors are those of IAsynProxyTcpSocket.
struct IAsynTcpListener : IUnknown {
    static constexpr guid iid = "{91AAF082-BA4B-4C28-B042-D3CAB0244E8F}"_guid;

    virtual HRESULT Open(std::uint16_t port, IAsynIoOperation* operation) = 0;
    virtual HRESULT GetLocalAddress(IStringSetter* address, std::uint16_t* port) = 0;
    virtual HRESULT Accept(IAsynIoOperation* operation) = 0;
    virtual HRESULT Close() = 0;
};

struct IAsynTcpListener2 : IAsynTcpListener {
    static constexpr guid iid = "{50E23E57-5350-4A69-AC61-DD4E22B7EC34}"_guid;

    // Listens on one local address only, in network byte order.
    virtual HRESULT Open2(std::uint32_t address, std::uint16_t port, IAsynIoOperation* operation) = 0;
};

#pragma once

#include "interfaces/frame/asyn_io_device.h"

// A UDP socket. Addresses are in network byte order, ports in host byte order; either out argument may be
// null.
struct IAsynUdpSocket : IAsynIoDevice {
    static constexpr guid iid = "{2C94171F-82C0-4CCB-A883-76E29C6AEAE2}"_guid;

    virtual HRESULT Bind(std::uint16_t port) = 0;
    virtual HRESULT GetLocalAddress(std::uint32_t* address, std::uint16_t* port) = 0;
};

// A UDP socket bound to one local address. Binding is asynchronous because it may need a request to a SOCKS5
// proxy.
//
// Through a proxy, GetLocalAddress returns the relay's address, and one Read and one Write may be
// outstanding. A Read needs a window of at least 1500 bytes, and a Write a buffer of at most 1400 (else
// E_INVALIDARG); ReadComplete and WriteComplete return E_NOTIMPL. Close is final and completes what is
// outstanding with E_ABORT. Releasing the socket does not end a bind in progress; only Close does.
struct IAsynUdpSocket2 : IAsynIoDevice {
    static constexpr guid iid = "{3CB9675F-E70D-4C01-BAD9-E1A150E1839E}"_guid;

    virtual HRESULT BindAsync(std::uint32_t address, std::uint16_t port, IAsynIoOperation* operation) = 0;
    virtual HRESULT GetLocalAddress(std::uint32_t* address, std::uint16_t* port) = 0;
};

#pragma once

#include "interfaces/com/unknown.h"

// What a pipe reports to the dispatcher, on the frame thread. The sink may call the pipe, close it and
// release it.
struct IDataPipeEvents : IUnknown {
    static constexpr guid iid = "{CEB1C42C-3010-417D-8726-A4314844A4A2}"_guid;

    virtual HRESULT OnOpened() = 0;
    virtual HRESULT OnIdle() = 0; // the assignment is done
    virtual HRESULT OnTransportConnecting() = 0;
    virtual HRESULT OnTransportConnected() = 0;    // proxy and TLS included
    virtual HRESULT OnApplicationConnecting() = 0; // the connection's first request goes out
    virtual HRESULT OnConnected() = 0;             // its first byte of data has come
    virtual HRESULT OnClosed() = 0;
    virtual HRESULT OnFailed(std::int32_t error) = 0; // opening the pipe again may help
    virtual HRESULT OnData(std::uint64_t position, std::uint64_t length) = 0;
    virtual HRESULT OnRangeNotice(std::uint64_t position, std::uint64_t length) = 0;
    virtual HRESULT OnReadFinished() = 0; // the pipe asks for work
    virtual HRESULT OnDataOutsideRanges(std::uint64_t position, std::uint64_t length) = 0;
};

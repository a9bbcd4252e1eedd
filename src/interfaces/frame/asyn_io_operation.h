#pragma once

#include "interfaces/com/unknown.h"

// One asynchronous request with its buffer and result; it can be reused for the next request. It is busy, and
// devices reject it, while a request is pending or its parameter is -1 (not set).
struct IAsynIoOperation : IUnknown {
    static constexpr guid iid = "{1A885E07-1A92-4235-B303-35B837741CAD}"_guid;

    virtual HRESULT SetOpParam(std::intptr_t param) = 0;
    virtual HRESULT GetOpParam(std::intptr_t* param) = 0;
    virtual HRESULT SetIoResult(std::int32_t error, std::uint32_t bytes) = 0;
    virtual HRESULT GetIoResult(std::int32_t* error, std::uint32_t* bytes) = 0;
    virtual HRESULT SetOpObject(IUnknown* object) = 0;
    virtual HRESULT GetOpObject(IUnknown** object) = 0;
    virtual HRESULT NewOpBuffer(std::uint32_t size) = 0;
    virtual HRESULT GetOpBuffer(char** data, std::uint32_t* size) = 0;
    virtual HRESULT FreeOpBuffer() = 0;
    virtual HRESULT SetOpBufferRange(std::uint32_t offset, std::uint32_t length) = 0;
    virtual HRESULT GetOpBufferRange(std::uint32_t* offset, std::uint32_t* length) = 0;
    virtual HRESULT SetOpPosition(std::uint32_t low, std::uint32_t high) = 0;
    virtual HRESULT GetOpPosition(std::uint64_t* position) = 0;
    // Sets the peer of a datagram; the address is in network byte order.
    virtual HRESULT SetPeerAddress(std::uint32_t address, std::uint16_t port) = 0;
    virtual HRESULT GetPeerAddress(std::uint32_t* address, std::uint16_t* port) = 0;
    // Releases the sink, which is not notified of any further completion.
    virtual HRESULT Detach() = 0;
};

// An operation that transfers a list of pages: each segment is the address of one slip.
struct IAsynFileScatterOperation : IAsynIoOperation {
    static constexpr guid iid = "{B903C91F-F78D-49C5-830C-CBFE810AD15A}"_guid;

    virtual HRESULT SetSegmentCount(std::uint32_t count) = 0;
    virtual HRESULT GetSegments(std::uint32_t* count, void*** segments) = 0;
    virtual HRESULT SetCurrentSegment(std::uint32_t index) = 0;
    virtual HRESULT GetCurrentSegment(std::uint32_t* index) = 0;
};

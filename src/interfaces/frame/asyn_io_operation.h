#pragma once

#include "interfaces/com/unknown.h"

// One asynchronous request with its buffer and result; it can be reused for the next request. It is busy, and
// devices reject it, while a request is pending or its parameter is -1 (not set).
//
// The client prepares it, passes it to a device, and reads the result when its sink is called. Where a
// getter has two results, either pointer may be null, except in GetPeerAddress; all others return
// E_INVALIDARG for null.
struct IAsynIoOperation : IUnknown {
    static constexpr guid iid = "{1A885E07-1A92-4235-B303-35B837741CAD}"_guid;

    // The client's own value, by which it recognises the operation.
    virtual HRESULT SetOpParam(std::intptr_t param) = 0;
    virtual HRESULT GetOpParam(std::intptr_t* param) = 0;

    // The result: 0, an error code (platform/error.h, layer_errors.h) or -1 for a failure that the framework
    // found itself, and the number of bytes transferred. Clients set it only for IAsynFrame::PostCompletion.
    virtual HRESULT SetIoResult(std::int32_t error, std::uint32_t bytes) = 0;
    virtual HRESULT GetIoResult(std::int32_t* error, std::uint32_t* bytes) = 0;
    // An object that comes with the result, such as an accepted connection; null if there is none.
    virtual HRESULT SetOpObject(IUnknown* object) = 0;
    virtual HRESULT GetOpObject(IUnknown** object) = 0;

    // Sets the size of the buffer, which keeps its contents unless it has to grow. Returns E_FAIL, leaving no
    // buffer, if memory has run out.
    virtual HRESULT NewOpBuffer(std::uint32_t size) = 0;
    virtual HRESULT GetOpBuffer(char** data, std::uint32_t* size) = 0;
    virtual HRESULT FreeOpBuffer() = 0;
    // The part of the buffer that the next transfer fills or sends. Returns E_INVALIDARG if it is empty or
    // not inside the buffer.
    virtual HRESULT SetOpBufferRange(std::uint32_t offset, std::uint32_t length) = 0;
    virtual HRESULT GetOpBufferRange(std::uint32_t* offset, std::uint32_t* length) = 0;

    // Where in a file the next transfer starts.
    virtual HRESULT SetOpPosition(std::uint32_t low, std::uint32_t high) = 0;
    virtual HRESULT GetOpPosition(std::uint64_t* position) = 0;
    // The destination of the datagram to send, or the sender of the one received. The address is in network
    // byte order.
    virtual HRESULT SetPeerAddress(std::uint32_t address, std::uint16_t port) = 0;
    virtual HRESULT GetPeerAddress(std::uint32_t* address, std::uint16_t* port) = 0;

    // Releases the sink, which is not notified of any further completion.
    virtual HRESULT Detach() = 0;
};

// An operation that transfers a list of pages: each segment is the address of one slip.
struct IAsynFileScatterOperation : IAsynIoOperation {
    static constexpr guid iid = "{B903C91F-F78D-49C5-830C-CBFE810AD15A}"_guid;

    // The client stores the addresses of its slips in the array that GetSegments returns.
    virtual HRESULT SetSegmentCount(std::uint32_t count) = 0;
    virtual HRESULT GetSegments(std::uint32_t* count, void*** segments) = 0;
    // The segment at which the next transfer starts.
    virtual HRESULT SetCurrentSegment(std::uint32_t index) = 0;
    virtual HRESULT GetCurrentSegment(std::uint32_t* index) = 0;
};

#pragma once

#include "interfaces/dispatcher/ranges_setter.h"

struct IDataPipeEvents;
struct IResource;

// One connection of a resource, which fetches the byte ranges that the dispatcher assigns to it. The
// questions return S_OK for yes and S_FALSE for no. Call it on the frame thread.
struct IDataPipe : IUnknown {
    static constexpr guid iid = "{562B04F0-E564-4840-8F75-9ED2E8BB4825}"_guid;
    static constexpr std::uint64_t no_position = ~std::uint64_t{0};
    static constexpr std::int32_t transport_tcp = 0; // any other value is UDP

    virtual HRESULT Advise(IDataPipeEvents* sink) = 0;
    virtual HRESULT Unadvise(IDataPipeEvents* sink) = 0;
    // Says yes until the server has answered without ranges.
    virtual HRESULT SupportsRanges() = 0;
    // Says whether the pipe must not be given work at present.
    virtual HRESULT IsHeld() = 0;
    // Passes what the source can deliver. That is nothing until the connection stands.
    virtual HRESULT GetCanDownloadRanges(IRangesSetter* setter) = 0;
    // Passes what remains of the assignment.
    virtual HRESULT GetRanges(IRangesSetter* setter) = 0;
    // Passes what a peer has been asked for and has not sent yet. Server pipes pass nothing.
    virtual HRESULT GetRequestedRanges(IRangesSetter* setter) = 0;
    // Replaces the assignment. An empty list stops the pipe.
    virtual HRESULT SetRanges(std::uint32_t count, const plugin_support::range* ranges) = 0;
    // Says whether the source has only parts of the file.
    virtual HRESULT IsPartialSource() = 0;
    // Stores the position of the next byte of an unfinished body, or no_position.
    virtual HRESULT GetPosition(std::uint64_t* position) = 0;
    virtual HRESULT Open() = 0;
    // Drops the connection and the assignment. The pipe can be opened again.
    virtual HRESULT Close() = 0;
    virtual HRESULT GetUnitLength(std::uint32_t* length) = 0;
    // A value that the dispatcher keeps in the pipe.
    virtual HRESULT GetExpectedLength(std::uint32_t* length) = 0;
    virtual HRESULT SetExpectedLength(std::uint32_t length) = 0;
    virtual HRESULT GetResource(IResource** resource) = 0;
    virtual HRESULT GetTransport(std::int32_t* transport) = 0;
    // Returns 1 (not an HRESULT) while the pipe must not be closed for being silent or surplus, else 0.
    virtual std::int32_t MustStayOpen() = 0;
};

// Receives a list of pipes, as IStringSetter receives a string. The sender keeps the references to them.
struct IDataPipesSetter : IUnknown {
    static constexpr guid iid = "{5F0B7C52-91D4-4E6A-8A37-C2E84B16D9F3}"_guid;

    virtual HRESULT SetPipes(std::uint32_t count, IDataPipe* const* pipes) = 0;
};

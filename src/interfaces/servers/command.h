// Commands that a library hands to a command sender of the tracker agent.
#pragma once

#include "interfaces/com/string_setter.h"

struct ICommand;

// Receives the outcome of a command, on the frame thread.
struct ICommandEvents : IUnknown {
    static constexpr guid iid = "{85E82918-4538-4F25-91AA-0AA36401274F}"_guid;

    // `result` is 0, or -1 if the command has failed. The response is null then, and if the command has none.
    virtual HRESULT OnResponse(std::int32_t result, ICommand* command, ICommand* response) = 0;
};

// A whole packet, which encodes and decodes itself. For the two interfaces below, only a command's
// parameters: the agent frames them.
struct ICommand : IUnknown {
    static constexpr guid iid = "{A419DAA1-D70B-4EDC-A330-ACE247383992}"_guid;

    virtual HRESULT GetLength(std::uint32_t* length) = 0; // without compression and encryption
    // `length` is the buffer's capacity before the call, and the number of bytes written after it. The
    // agent's buffer has twice the bytes of GetLength and 42 more.
    virtual HRESULT Encode(void* buffer, std::uint32_t* length) = 0;
    virtual HRESULT Decode(const void* data, std::uint32_t length) = 0;
    virtual HRESULT ToString(IStringSetter* text) = 0; // for logs
    // Creates an empty command to decode the response into. Fails, or returns none, if there is no response.
    virtual HRESULT CreateResponse(ICommand** response) = 0;
    virtual HRESULT GetEvents(ICommandEvents** events) = 0;
};

// A command to a tracker or configuration server.
struct ISTrackerCommand : ICommand {
    static constexpr guid iid = "{51DE7FFA-559E-4F95-A203-87727D24C1B3}"_guid;

    virtual HRESULT GetProtocolVersion(std::uint32_t* version) = 0;
    virtual HRESULT GetCommandCode(std::uint16_t* code) = 0;
    virtual HRESULT GetName(IStringSetter* name) = 0;
};

// A command to a seed server.
struct IPSeedCommand : ICommand {
    static constexpr guid iid = "{84EF78DA-FD66-4634-929C-F62CC2EABF59}"_guid;

    virtual HRESULT GetProtocolVersion(std::uint32_t* version) = 0;
    virtual HRESULT GetCommandCode(std::uint8_t* code) = 0;
    virtual HRESULT GetName(IStringSetter* name) = 0;
    virtual HRESULT IsPlain() = 0; // not 0 if the command is sent without encryption
};

// What a whole packet may also answer, to choose for itself whether it travels inside HTTP.
struct ICommandHttpOption : ICommand {
    static constexpr guid iid = "{F18675A7-4730-4AE0-88B8-B5A5E89E9E98}"_guid;

    virtual HRESULT IsBare() = 0; // not 0 if it does not
};

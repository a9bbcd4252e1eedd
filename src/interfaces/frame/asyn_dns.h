#pragma once

#include "interfaces/com/string_setter.h"

struct IAsynIoOperation;

// Resolves host names. The completed operation carries an IAsynDnsResult as its object.
struct IAsynDns : IUnknown {
    static constexpr guid iid = "{13C32332-EED4-4701-8644-C2F6E3CCBFE6}"_guid;

    virtual HRESULT Resolve(IAsynIoOperation* operation, std::uint32_t host_length, const char* host) = 0;
};

// The addresses of a host. The operation completes with the same error: 0 if there are addresses, 1 if every
// attempt failed, 3 if the name is empty, or 7 if it failed a short time ago and was not tried again.
struct IAsynDnsResult : IUnknown {
    static constexpr guid iid = "{24CEF41C-4C1B-499B-B3A4-85119CB98B3A}"_guid;

    virtual HRESULT GetHostName(IStringSetter* host) = 0;
    virtual HRESULT GetResult(std::int32_t* error, std::int32_t* count) = 0;
    virtual HRESULT GetAddress(std::uint32_t index, std::uint32_t* address) = 0; // network byte order
};

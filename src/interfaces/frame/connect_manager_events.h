#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

struct IAsynIoOperation;

// Called on the frame thread during a connect. A sink must not close or connect sockets in these callbacks.
struct IConnectManagerEvents : IUnknown {
    static constexpr guid iid = "{0E6E6B6B-6E0A-4E1B-8C9B-3B7E7B0F5A21}"_guid;

    virtual HRESULT OnConnectRequest(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                                     std::uint32_t port, std::int32_t priority) = 0;
    // The code is that of IAsynDnsResult. A host that is an address is not looked up.
    virtual HRESULT OnResolveComplete(IAsynIoOperation* operation, std::int32_t code,
                                      tagSTRING_ARRAY addresses) = 0;
    // The connect to one of the host's addresses has ended, unless it did so at once.
    virtual HRESULT OnConnectAttempt(IAsynIoOperation* operation, std::int32_t error,
                                     std::uint32_t address_length, const char* address) = 0;
    virtual HRESULT OnConnectComplete(IAsynIoOperation* operation, std::int32_t error) = 0;
};

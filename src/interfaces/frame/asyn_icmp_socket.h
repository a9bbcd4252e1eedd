#pragma once

#include "interfaces/frame/asyn_io_device.h"

// Sends and receives whole ICMP messages.
struct IAsynIcmpSocket : IAsynIoDevice {
    static constexpr guid iid = "{2D7B9AE9-C33A-4D98-B738-596F82044993}"_guid;

    virtual HRESULT Open() = 0;
    virtual HRESULT SetTtl(std::uint32_t ttl) = 0;
};

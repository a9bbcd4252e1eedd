#pragma once

#include "framework/devices/datagram_device.h"
#include "interfaces/frame/asyn_icmp_socket.h"

namespace framework {

// A raw ICMP socket: sends the messages that its client builds, and receives all that arrive.
class CAsynIcmpSocket final : public CAsynIoDevice<IAsynIcmpSocket> {
public:
    explicit CAsynIcmpSocket(singleton_instance& engine) : CAsynIoDevice(engine), socket_(engine) {}

    HRESULT Open() override;
    HRESULT SetTtl(std::uint32_t ttl) override;

private:
    asyn_datagram_device socket_;
};

} // namespace framework

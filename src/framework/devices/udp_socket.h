#pragma once

#include "framework/devices/datagram_device.h"
#include "interfaces/frame/asyn_udp_socket.h"

namespace framework {

// A UDP socket's COM object. It is open while it is bound.
class CAsynUdpSocket final : public CAsynIoDevice<IAsynUdpSocket, IAsynUdpSocket2> {
public:
    explicit CAsynUdpSocket(singleton_instance& engine) : CAsynIoDevice(engine), socket_(engine) {}

    HRESULT Bind(std::uint16_t port) override;
    HRESULT BindAsync(std::uint32_t address, std::uint16_t port, IAsynIoOperation* operation) override;
    HRESULT GetLocalAddress(std::uint32_t* address, std::uint16_t* port) override;

private:
    bool bind_socket(platform::endpoint local);

    asyn_datagram_device socket_;
};

} // namespace framework

#pragma once

#include "framework/devices/socket_device.h"
#include "interfaces/asyn_tcp_socket.h"

namespace framework {

// A TCP connection as clients see it. It is open from Connect on, whatever comes of that, until Close; then
// it may connect again.
class CAsynTcpSocket final : public CAsynIoDevice<IAsynTcpSocket> {
public:
    explicit CAsynTcpSocket(singleton_instance& engine) : CAsynIoDevice(engine), socket_(engine) {}
    CAsynTcpSocket(singleton_instance& engine, platform::accepted_socket accepted)
        : CAsynIoDevice(engine), socket_(engine, std::move(accepted)) {
        set_open(socket_);
    }

    HRESULT Connect(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                    std::uint16_t port, std::int32_t priority) override;
    HRESULT GetLocalAddress(std::uint32_t* address, std::uint16_t* port) override;
    HRESULT GetPeerAddress(std::uint32_t* address, std::uint16_t* port) override;
    HRESULT SetSocketParam(std::int32_t receive_timeout) override;
    HRESULT SetRecvBufferSize(std::uint32_t size) override;

private:
    asyn_socket_device socket_;
};

} // namespace framework

#pragma once

#include "framework/devices/socket_device.h"
#include "interfaces/frame/asyn_tcp_socket.h"

namespace framework {

// The private id by which the frame recognises a plain TCP socket of this library.
struct IAsynPlainTcpSocket : IAsynTcpSocket {
    static constexpr guid iid = "{5E0C7A3B-91D4-4F68-B2A7-3C8D16E4F059}"_guid;
};

// A TCP connection's COM object. It is open from Connect, even a failed one, until Close, and may then
// connect again.
class CAsynTcpSocket final : public CAsynIoDevice<IAsynPlainTcpSocket, IAsynTcpPeerInfo> {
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
    HRESULT HasPeerClosed() override;
    HRESULT GetBytesUnderWay(std::uint32_t* bytes) override;

    // Marks the socket as open and returns its device, for a layer that connects it with a record of its own.
    asyn_socket_device& open_device() {
        set_open(socket_);
        return socket_;
    }

private:
    void* find_other_interface(const guid& id) override;

    asyn_socket_device socket_;
};

} // namespace framework

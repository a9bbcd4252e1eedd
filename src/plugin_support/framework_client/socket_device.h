#pragma once

#include "interfaces/asyn_tcp_socket.h"
#include "interfaces/com_ptr.h"
#include "interfaces/speed_limit.h"

#include <memory>
#include <netinet/in.h>
#include <string_view>

namespace plugin_support {

class asyn_io_operation;

// A TCP connection, whatever lies between it and the network. It ends with its object. Requests end at the
// handler of their operation, and everything here belongs to the frame thread.
class asyn_socket_device {
public:
    asyn_socket_device(const asyn_socket_device&) = delete;
    asyn_socket_device& operator=(const asyn_socket_device&) = delete;
    virtual ~asyn_socket_device() = default;

    HRESULT connect(std::string_view host, std::uint16_t port, asyn_io_operation& operation,
                    std::int32_t priority = 0);

    // These move what comes, or everything, of a part of the operation's buffer.
    HRESULT recv(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset);
    HRESULT send(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset);

    HRESULT close() { return socket_->Close(); }

    HRESULT set_recv_buffer(std::uint32_t bytes) { return socket_->SetRecvBufferSize(bytes); }
    HRESULT set_option(std::int32_t receive_timeout) { return socket_->SetSocketParam(receive_timeout); }

    // Fill in address and port, if they are known.
    bool get_local_address(sockaddr_in& address) const;
    bool get_remote_address(sockaddr_in& address) const;

    IAsynTcpSocket* get_socket() const { return socket_.get(); }

protected:
    explicit asyn_socket_device(com_ptr<IAsynTcpSocket> socket);

private:
    const com_ptr<IAsynTcpSocket> socket_;
};

// The connection itself: one that was accepted, or else a new one.
class asyn_socket_device_imp final : public asyn_socket_device {
public:
    explicit asyn_socket_device_imp(com_ptr<IAsynTcpSocket> accepted = nullptr);
    ~asyn_socket_device_imp() override { close(); }
};

// A connection that moves its bytes no faster than the limits allow; without a limit, as fast as it can.
class limit_asyn_socket_device final : public asyn_socket_device {
public:
    limit_asyn_socket_device(std::unique_ptr<asyn_socket_device> inner, ISpeedLimit* read,
                             ISpeedLimit* write = nullptr);
    ~limit_asyn_socket_device() override {
        if (inner_) close();
    }

    // Goes on without this device, which is of no more use.
    std::unique_ptr<asyn_socket_device> detach_inner() { return std::move(inner_); }

private:
    std::unique_ptr<asyn_socket_device> inner_;
};

} // namespace plugin_support

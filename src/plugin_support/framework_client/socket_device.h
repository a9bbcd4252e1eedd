#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_ssl_socket.h"
#include "interfaces/frame/speed_limit.h"
#include "plugin_support/framework_client/frame_thread.h"

#include <memory>
#include <netinet/in.h>
#include <string_view>

namespace plugin_support {

class asyn_io_operation;

// A TCP connection with any number of layers, closed when the object is destroyed. A request that was started
// completes at the handler of its operation. For the frame thread only.
class asyn_socket_device {
public:
    asyn_socket_device(const asyn_socket_device&) = delete;
    asyn_socket_device& operator=(const asyn_socket_device&) = delete;
    virtual ~asyn_socket_device() = default;

    // Starts to connect. Waiting connects with a higher priority go first.
    HRESULT connect(std::string_view host, std::uint16_t port, asyn_io_operation& operation,
                    std::int32_t priority = 0);

    // Start a transfer of up to `length` bytes at `offset` in the operation's buffer.
    HRESULT recv(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset);
    HRESULT send(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset);

    HRESULT close() { return socket_->Close(); }

    HRESULT set_recv_buffer(std::uint32_t bytes) { return socket().SetRecvBufferSize(bytes); }
    // Sets the receive timeout in milliseconds; -1 turns it off.
    HRESULT set_option(std::int32_t receive_timeout) { return socket().SetSocketParam(receive_timeout); }

    // Fill in the address and the port. Return false if the socket is not connected.
    bool get_local_address(sockaddr_in& address) const;
    bool get_remote_address(sockaddr_in& address) const;

    // Returns true if the peer has ended its stream or reset the connection. It reads nothing.
    virtual bool has_peer_closed() const;
    // Returns how many of the bytes that were sent the peer's system has not acknowledged yet.
    virtual std::uint32_t bytes_under_way() const;

    // Returns the outermost socket, without a new reference.
    IAsynTcpSocket* get_socket() const { return socket_.get(); }

protected:
    explicit asyn_socket_device(com_ptr<IAsynTcpSocket> socket);

private:
    // Returns the socket for a call that it refuses on any thread but the frame's.
    IAsynTcpSocket& socket() const {
        debug_assert(in_frame_thread());
        return *socket_;
    }

    const com_ptr<IAsynTcpSocket> socket_;
};

// A plain TCP connection: the accepted socket, or a new one if that is null.
class asyn_socket_device_imp final : public asyn_socket_device {
public:
    explicit asyn_socket_device_imp(com_ptr<IAsynTcpSocket> accepted = nullptr);
    ~asyn_socket_device_imp() override { close(); }
};

// The base of devices that add a layer to another device, which they own. Requests go to the layer's socket.
// Destroying the outermost device closes the whole chain, from the outside in.
class socket_device_decorator : public asyn_socket_device {
public:
    ~socket_device_decorator() override {
        if (inner_) close();
    }

    bool has_peer_closed() const override {
        return asyn_socket_device::has_peer_closed() || inner_->has_peer_closed();
    }
    std::uint32_t bytes_under_way() const override {
        return asyn_socket_device::bytes_under_way() + inner_->bytes_under_way();
    }

    // Returns the inner device, which then outlives this one. The decorator must not be used afterwards.
    std::unique_ptr<asyn_socket_device> detach_inner() { return std::move(inner_); }

protected:
    // `inner` is a reference so that the caller can make `layer` from it in the same expression.
    socket_device_decorator(com_ptr<IAsynTcpSocket> layer, std::unique_ptr<asyn_socket_device>&& inner)
        : asyn_socket_device(std::move(layer)), inner_(std::move(inner)) {}

private:
    std::unique_ptr<asyn_socket_device> inner_; // null after detach_inner
};

// A connection under speed limits. A null limit leaves that direction unlimited.
class limit_asyn_socket_device final : public socket_device_decorator {
public:
    limit_asyn_socket_device(std::unique_ptr<asyn_socket_device> inner, ISpeedLimit* read,
                             ISpeedLimit* write = nullptr);
};

// A connection through a SOCKS5 proxy; an empty user name means no login. The inner device must be a plain
// one. It carries no data: the layer makes its own connection to the proxy.
class asyn_socks_socket_device final : public socket_device_decorator {
public:
    asyn_socks_socket_device(std::unique_ptr<asyn_socket_device> inner, std::string_view proxy_host,
                             std::uint16_t proxy_port, std::string_view user, std::string_view password);
};

// A TLS connection. It carries one request at a time; IAsynSSLSocket explains the errors. Destroying it while
// it is open closes the connection, even after detach_inner.
class asyn_ssl_socket_device final : public socket_device_decorator {
public:
    explicit asyn_ssl_socket_device(std::unique_ptr<asyn_socket_device> inner);
    ~asyn_ssl_socket_device() override { close(); }

    // Starts the handshake, in place of connect, over an inner device that is connected already. The
    // certificate must match `server_name`, or the peer's address if that is empty. The handshake offers to
    // resume the session of `resumed`, if given; IAsynSSLServerInfo says when that is possible.
    HRESULT handshake(asyn_io_operation& operation, std::string_view server_name = {},
                      const asyn_ssl_socket_device* resumed = nullptr);

    // Returns true if the stream ended with the server's closing alert, and so was not cut short. Returns
    // false after close.
    bool has_closing_alert() const;

private:
    com_ptr<IAsynSSLSocket> tls_socket() const { return static_cast<IAsynSSLSocket*>(get_socket()); }
};

} // namespace plugin_support

#pragma once

#include "framework/devices/asyn_io_device.h"

namespace framework {

// The socket of a TCP connection, either accepted by a listener or created by connect.
class asyn_socket_device final : public asyn_io_device {
public:
    explicit asyn_socket_device(singleton_instance& engine, platform::accepted_socket accepted = {});
    ~asyn_socket_device() { close(); }

    // Creates a socket and queues its connect. Returns false if the socket cannot be created.
    bool connect(std::string_view host, std::uint16_t port, asyn_io_operation& record, std::int32_t priority);

    bool read(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) override;
    bool write(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) override;
    void close() override;

    std::optional<platform::endpoint> get_local_address() const;
    std::optional<platform::endpoint> get_remote_address() const;
    bool has_peer_closed() const { return platform::has_peer_closed(connection_.socket.get()); }
    std::uint32_t bytes_under_way() const { return platform::bytes_under_way(connection_.socket.get()); }

    // Sets the time after which a receive, and any send pending with it, completes with operation_aborted. -1
    // means no timeout, and port-less mode never has one.
    void set_receive_timeout(std::int32_t milliseconds) { receive_timeout_ = milliseconds; }
    void set_recv_buffer(std::uint32_t bytes); // also applies to later sockets

private:
    asyn_io_manager& manager_;
    const std::shared_ptr<connect_manager> connects_; // shared because a socket may outlive its frame
    platform::accepted_socket connection_;            // has the addresses only if it was accepted
    std::int32_t receive_timeout_ = 90'000;
    std::uint32_t recv_buffer_ = 0; // 0 keeps the system's default
};

} // namespace framework

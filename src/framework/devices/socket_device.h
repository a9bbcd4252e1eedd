#pragma once

#include "framework/devices/asyn_io_device.h"

namespace framework {

// The socket of a TCP connection: one that was accepted, or one that is made when it is to be connected.
class asyn_socket_device final : public asyn_io_device {
public:
    explicit asyn_socket_device(singleton_instance& engine, platform::accepted_socket accepted = {});
    ~asyn_socket_device() { close(); }

    // Makes a socket and has it connected. False when there is none to be had.
    bool connect(std::string_view host, std::uint16_t port, asyn_io_operation& record, std::int32_t priority);

    bool read(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) override;
    bool write(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) override;
    void close() override;

    std::optional<platform::endpoint> get_local_address() const;
    std::optional<platform::endpoint> get_remote_address() const;

    // A receive that brings nothing in this time ends with operation_aborted, and so does a send that is
    // under way then. -1 is no limit.
    void set_receive_timeout(std::int32_t milliseconds) { receive_timeout_ = milliseconds; }
    void set_recv_buffer(std::uint32_t bytes); // for the sockets to come, too

private:
    asyn_io_manager& manager_;
    const std::shared_ptr<connect_manager> connects_; // which may outlive the frame, as this may
    platform::accepted_socket connection_;            // with its ends when it was accepted
    std::int32_t receive_timeout_ = 90'000;
    std::uint32_t recv_buffer_ = 0; // 0 leaves it to the system
};

} // namespace framework

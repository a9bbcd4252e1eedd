#include "framework/devices/socket_device.h"

#include "framework/connect/connect_manager.h"

#include <algorithm>

namespace framework {

asyn_socket_device::asyn_socket_device(singleton_instance& engine, platform::accepted_socket accepted)
    : manager_(engine.io_manager), connects_(engine.connects), connection_(std::move(accepted)) {
    if (engine.settings.get_int("socket", "set_recv_buffer", 0) != 0)
        set_recv_buffer(engine.settings.get_int("socket", "recv_buffer_size", 8192));
}

bool asyn_socket_device::connect(std::string_view host, std::uint16_t port, asyn_io_operation& record,
                                 std::int32_t priority) {
    connection_.socket = platform::create_tcp_socket();
    if (!connection_.socket) return false;
    if (recv_buffer_ != 0) platform::set_receive_buffer(connection_.socket.get(), recv_buffer_);
    record.begin(request_type::connect, connection_.socket.get());
    connects_->request_connect(record, connection_.socket.get(), host, port, priority);
    return true;
}

bool asyn_socket_device::read(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) {
    const platform::handle socket = connection_.socket.get();
    if (!manager_.queue().receive(socket, record, record.buffer() + offset, length)) return false;
    record.begin(request_type::receive, socket);
    if (receive_timeout_ != -1 && manager_.uses_port())
        record.set_deadline(std::min<std::uint32_t>(receive_timeout_, timer_manager::max_milliseconds - 1));
    return true;
}

bool asyn_socket_device::write(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) {
    const platform::handle socket = connection_.socket.get();
    if (!manager_.queue().send(socket, record, record.buffer() + offset, length)) return false;
    record.begin(request_type::send, socket);
    return true;
}

void asyn_socket_device::close() {
    if (connection_.socket) connects_->on_socket_closed(std::exchange(connection_, {}).socket);
}

std::optional<platform::endpoint> asyn_socket_device::get_local_address() const {
    if (connection_.local != platform::endpoint{}) return connection_.local;
    return platform::local_endpoint(connection_.socket.get());
}

std::optional<platform::endpoint> asyn_socket_device::get_remote_address() const {
    if (connection_.peer != platform::endpoint{}) return connection_.peer;
    return platform::peer_endpoint(connection_.socket.get());
}

void asyn_socket_device::set_recv_buffer(std::uint32_t bytes) {
    recv_buffer_ = bytes;
    if (connection_.socket) platform::set_receive_buffer(connection_.socket.get(), bytes);
}

} // namespace framework

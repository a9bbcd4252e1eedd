#include "framework/devices/udp_socket.h"

namespace framework {

HRESULT CAsynUdpSocket::Bind(std::uint16_t port) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (is_open()) return E_UNEXPECTED;
    return bind_socket({0, port}) ? S_OK : E_FAIL;
}

HRESULT CAsynUdpSocket::BindAsync(std::uint32_t address, std::uint16_t port, IAsynIoOperation* operation) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (is_open()) return E_UNEXPECTED;
    complete_operation(operation, bind_socket({address, port}) ? platform::no_error : platform::last_error());
    return S_OK;
}

bool CAsynUdpSocket::bind_socket(platform::endpoint local) {
    if (!socket_.bind(local)) return false;
    set_open(socket_);
    return true;
}

HRESULT CAsynUdpSocket::GetLocalAddress(std::uint32_t* address, std::uint16_t* port) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    const auto local = platform::local_endpoint(socket_.socket());
    if (!local) return E_FAIL;
    if (address) *address = local->address;
    if (port) *port = local->port;
    return S_OK;
}

} // namespace framework

#include "framework/devices/icmp_socket.h"

namespace framework {

HRESULT CAsynIcmpSocket::Open() {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (is_open()) return E_UNEXPECTED;
    platform::unique_handle socket = platform::create_icmp_socket();
    if (!socket) return E_FAIL;
    socket_.attach(std::move(socket));
    set_open(socket_);
    return S_OK;
}

HRESULT CAsynIcmpSocket::SetTtl(std::uint32_t ttl) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!is_open()) return E_UNEXPECTED;
    return platform::set_time_to_live(socket_.socket(), ttl) ? S_OK : E_FAIL;
}

} // namespace framework

#include "framework/proxy/socks_tcp_socket.h"

namespace framework {

void* CAsynSock5TcpSocket::find_other_interface(const guid& id) {
    return id == IAsynTcpSocket::iid ? static_cast<IAsynTcpSocket*>(this) : nullptr;
}

HRESULT CAsynSock5TcpSocket::Connect(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                                     std::uint16_t port, std::int32_t priority) {
    if (!manager_.in_frame_thread()) return E_ACCESSDENIED;
    if (negotiator_) return E_UNEXPECTED;
    if (host_length == 0 || !host) return E_INVALIDARG;
    return platform::catch_bad_alloc([&] {
        return negotiate(operation, {{socks_command::connect, {{host, host_length}, port}}}, priority);
    });
}

HRESULT CAsynSock5TcpSocket::ConnectToProxy(IAsynIoOperation* operation) {
    if (!manager_.in_frame_thread()) return E_ACCESSDENIED;
    if (negotiator_) return E_UNEXPECTED;
    return platform::catch_bad_alloc([&] { return negotiate(operation, std::nullopt, 0); });
}

HRESULT CAsynSock5TcpSocket::negotiate(IAsynIoOperation* operation, std::optional<socks_request> request,
                                       std::int32_t priority) {
    CAsynIoOperation* const client = CAsynIoOperation::from(operation);
    if (!client || client->is_busy()) return E_INVALIDARG;
    negotiator_ = make_request<socks_wrapper>(manager_, inner_->open_device(),
                                              socks_negotiation(proxy_, std::move(request)), priority);
    negotiator_->start(client->take_record());
    return S_OK;
}

HRESULT CAsynSock5TcpSocket::Close() {
    if (!manager_.in_frame_thread()) return E_ACCESSDENIED;
    negotiator_.reset();
    return inner_->Close();
}

} // namespace framework

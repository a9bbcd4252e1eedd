#include "framework/devices/tcp_socket.h"

namespace framework {
namespace {

HRESULT store(const std::optional<platform::endpoint>& end, std::uint32_t* address, std::uint16_t* port) {
    if (!end) return E_FAIL;
    *address = end->address;
    *port = end->port;
    return S_OK;
}

} // namespace

void* CAsynTcpSocket::find_other_interface(const guid& id) {
    return id == IAsynTcpSocket::iid ? static_cast<IAsynTcpSocket*>(this) : nullptr;
}

HRESULT CAsynTcpSocket::Connect(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                                std::uint16_t port, std::int32_t priority) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (is_open()) return E_UNEXPECTED;
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (host_length == 0 || !host || !started || started->is_busy()) return E_INVALIDARG;
    set_open(socket_);
    start_request(*started, [&](asyn_io_operation& record) {
        return socket_.connect({host, host_length}, port, record, priority);
    });
    return S_OK;
}

HRESULT CAsynTcpSocket::GetLocalAddress(std::uint32_t* address, std::uint16_t* port) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!address || !port) return E_INVALIDARG;
    return store(socket_.get_local_address(), address, port);
}

HRESULT CAsynTcpSocket::GetPeerAddress(std::uint32_t* address, std::uint16_t* port) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!address || !port) return E_INVALIDARG;
    *address = 0;
    *port = 0;
    return store(socket_.get_remote_address(), address, port);
}

HRESULT CAsynTcpSocket::SetSocketParam(std::int32_t receive_timeout) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (receive_timeout == 0) return E_INVALIDARG;
    socket_.set_receive_timeout(receive_timeout);
    return S_OK;
}

HRESULT CAsynTcpSocket::SetRecvBufferSize(std::uint32_t size) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (size == 0) return E_INVALIDARG;
    socket_.set_recv_buffer(size);
    return S_OK;
}

HRESULT CAsynTcpSocket::HasPeerClosed() {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    return socket_.has_peer_closed() ? S_OK : S_FALSE;
}

HRESULT CAsynTcpSocket::GetBytesUnderWay(std::uint32_t* bytes) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!bytes) return E_INVALIDARG;
    *bytes = socket_.bytes_under_way();
    return S_OK;
}

} // namespace framework

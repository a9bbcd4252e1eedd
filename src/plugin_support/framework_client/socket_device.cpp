/*
 * Creates TCP sockets and the layers around them (speed limits, SOCKS5, TLS) and starts their
 * requests. Each layer's factory function wraps the socket of the inner device, and the base class
 * then sends connect, recv and send to the outermost socket. The factories ignore the frame's
 * result, since a failure leaves a null socket that the base constructor asserts against.
 */
#include "plugin_support/framework_client/socket_device.h"

#include "interfaces/frame/asyn_proxy_tcp_socket.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/url/proxy_info.h"

namespace plugin_support {
namespace {

using address_getter = HRESULT (IAsynTcpSocket::*)(std::uint32_t*, std::uint16_t*);

// Writes only the address and the port; sin_family stays as the caller set it. The getter stores
// the address directly, so it must deliver it in network byte order, while the port comes in host
// order and is converted: 443 (0x01BB) is stored as the bytes 01 BB.
bool fill_in(sockaddr_in& address, IAsynTcpSocket& socket, address_getter get) {
    std::uint16_t port = 0;
    if ((socket.*get)(&address.sin_addr.s_addr, &port) != S_OK) return false;
    address.sin_port = htons(port);
    return true;
}

// Sets the part of the buffer that the next request transfers.
void set_window(const asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset) {
    // The offset goes first here, unlike in recv and send. A length of 1000 at offset 200 covers
    // the bytes 200 to 1199.
    const bool fits_the_buffer = succeeded(operation.get()->SetOpBufferRange(offset, length));
    debug_assert(fits_the_buffer); // or the previous request's bytes would be transferred again
}

com_ptr<IAsynTcpSocket> create_socket() {
    com_ptr<IAsynTcpSocket> made;
    module_frame->CreateTcpSocket(made.out());
    return made;
}

com_ptr<IAsynTcpSocket> create_limited_socket(asyn_socket_device* inner, ISpeedLimit* read,
                                              ISpeedLimit* write) {
    vorhelm_assert(inner);
    com_ptr<IAsynTcpSocket> made;
    module_frame->CreateSpeedLimitSocket(inner->get_socket(), read, write, made.out());
    return made;
}

com_ptr<IAsynTcpSocket> create_socks_socket(asyn_socket_device* inner, socks5_proxy proxy) {
    vorhelm_assert(inner);
    com_ptr<IAsynProxyTcpSocket> made;
    module_frame->CreateProxyTcpSocket(inner->get_socket(), SOCKS5_PROXY, proxy, made.out());
    return made;
}

com_ptr<IAsynTcpSocket> create_tls_socket(asyn_socket_device* inner) {
    vorhelm_assert(inner);
    // asyn_ssl_socket_device::tls_socket casts the stored base pointer back to IAsynSSLSocket, so
    // this function must not return another kind of socket.
    com_ptr<IAsynSSLSocket> made;
    module_frame->CreateSSLSocket(inner->get_socket(), made.out());
    return made;
}

} // namespace

asyn_socket_device::asyn_socket_device(com_ptr<IAsynTcpSocket> socket) : socket_(std::move(socket)) {
    vorhelm_assert(socket_); // the frame makes sockets on its own thread only
}

HRESULT asyn_socket_device::connect(std::string_view host, std::uint16_t port, asyn_io_operation& operation,
                                    std::int32_t priority) {
    operation.type = io_type::connect;
    return socket().Connect(operation.get(), static_cast<std::uint32_t>(host.size()), host.data(), port,
                            priority);
}

HRESULT asyn_socket_device::recv(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset) {
    operation.type = io_type::receive;
    // Read gets only the operation, so the range must be set before it starts.
    set_window(operation, length, offset);
    return socket().Read(operation.get());
}

HRESULT asyn_socket_device::send(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset) {
    operation.type = io_type::send;
    set_window(operation, length, offset);
    return socket().Write(operation.get());
}

bool asyn_socket_device::get_local_address(sockaddr_in& address) const {
    return fill_in(address, socket(), &IAsynTcpSocket::GetLocalAddress);
}

bool asyn_socket_device::get_remote_address(sockaddr_in& address) const {
    return fill_in(address, socket(), &IAsynTcpSocket::GetPeerAddress);
}

bool asyn_socket_device::has_peer_closed() const {
    // A socket without this interface gives null and counts as not closed. A decorator then still
    // asks its inner device, so a layer need not know about the peer itself.
    const com_ptr<IAsynTcpPeerInfo> peer = socket_.as<IAsynTcpPeerInfo>();
    // Compared with S_OK because S_FALSE, the usual "no", is a success code too.
    return peer && peer->HasPeerClosed() == S_OK;
}

std::uint32_t asyn_socket_device::bytes_under_way() const {
    // Stays 0 if the socket cannot tell. Decorators add up their layers: 300 bytes in the layer
    // and 500 in the inner device give 800.
    std::uint32_t bytes = 0;
    if (const com_ptr<IAsynTcpPeerInfo> peer = socket_.as<IAsynTcpPeerInfo>()) peer->GetBytesUnderWay(&bytes);
    return bytes;
}

asyn_socket_device_imp::asyn_socket_device_imp(com_ptr<IAsynTcpSocket> accepted)
    : asyn_socket_device(accepted ? std::move(accepted) : create_socket()) {}

// The order in which the two arguments are evaluated is unspecified. This works because std::move
// only casts and the base constructor takes a reference: `inner` is emptied when that constructor
// initializes inner_, after the layer was made. With a parameter by value, inner.get() could
// already be null. The other two layers rely on the same.
limit_asyn_socket_device::limit_asyn_socket_device(std::unique_ptr<asyn_socket_device> inner,
                                                   ISpeedLimit* read, ISpeedLimit* write)
    : socket_device_decorator(create_limited_socket(inner.get(), read, write), std::move(inner)) {}

asyn_socks_socket_device::asyn_socks_socket_device(std::unique_ptr<asyn_socket_device> inner,
                                                   std::string_view proxy_host, std::uint16_t proxy_port,
                                                   std::string_view user, std::string_view password)
    : socket_device_decorator(create_socks_socket(inner.get(), {STRING_EX(proxy_host), proxy_port,
                                                                STRING_EX(user), STRING_EX(password)}),
                              std::move(inner)) {}

asyn_ssl_socket_device::asyn_ssl_socket_device(std::unique_ptr<asyn_socket_device> inner)
    : socket_device_decorator(create_tls_socket(inner.get()), std::move(inner)) {}

HRESULT asyn_ssl_socket_device::handshake(asyn_io_operation& operation, std::string_view server_name,
                                          const asyn_ssl_socket_device* resumed) {
    // The handshake takes the place of connect, so its handler sees the same type.
    operation.type = io_type::connect;
    const auto length = static_cast<std::uint32_t>(server_name.size());
    const com_ptr<IAsynSSLServerInfo> server = tls_socket().as<IAsynSSLServerInfo>();
    const HRESULT named = server->SetServerName(length, server_name.data());
    // The result is ignored because resuming is optional: if it is refused, the handshake is
    // started all the same.
    if (resumed) server->ResumeSession(resumed->tls_socket().get());
    // A name that could not be set ends the attempt, or the certificate would not be checked
    // against it.
    return failed(named) ? named : tls_socket()->Handshake(operation.get());
}

bool asyn_ssl_socket_device::has_closing_alert() const {
    return tls_socket().as<IAsynSSLServerInfo>()->HasClosingAlert() == S_OK;
}

} // namespace plugin_support

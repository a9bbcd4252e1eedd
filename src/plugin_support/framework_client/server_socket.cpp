/*
 * Makes listeners from the frame and passes the requests of a listening socket on to them. The
 * derived classes differ only in the factory function that they call. Their base class keeps the
 * listener for its whole life and accepts no null one, so its methods use it unchecked.
 */
#include "plugin_support/framework_client/server_socket.h"

#include "plugin_support/base/assertion.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/framework_client/asyn_io_handler.h"

namespace plugin_support {
namespace {

com_ptr<IAsynTcpListener> create_listener() {
    com_ptr<IAsynTcpListener> made;
    // The result is not looked at: a failure leaves `made` null, which the constructor below
    // asserts against.
    module_frame->CreateTcpListener(made.out());
    return made;
}

com_ptr<IAsynTcpListener> create_socks_listener(socks5_proxy proxy, STRING_EX target_host,
                                                std::uint16_t target_port) {
    com_ptr<IAsynTcpListener> made;
    module_frame->CreateSock5TcpListener(proxy, target_host, target_port, made.out());
    return made;
}

} // namespace

simple_asyn_server_socket::simple_asyn_server_socket(com_ptr<IAsynTcpListener> listener)
    : listener_(std::move(listener)) {
    vorhelm_assert(listener_); // the frame makes listeners on its own thread only
}

HRESULT simple_asyn_server_socket::listen(std::uint16_t port, asyn_io_operation& operation) {
    // Set before the call, so the operation has this type even if the request is refused.
    operation.type = io_type::listen;
    return listener_->Open(port, operation.get());
}

HRESULT simple_asyn_server_socket::accept(asyn_io_operation& operation) {
    operation.type = io_type::accept;
    return listener_->Accept(operation.get());
}

HRESULT simple_asyn_server_socket::get_local_address(std::string& address, std::uint16_t& port) const {
    // The setter lets the frame fill a std::string through its own string interface.
    CStringSetter setter(&address);
    return listener_->GetLocalAddress(&setter, &port);
}

// The listener is made by a free function because it is needed before the base class, and so the
// object, exists.
asyn_server_socket::asyn_server_socket() : simple_asyn_server_socket(create_listener()) {}

socks_asyn_server_socket::socks_asyn_server_socket(std::string_view proxy_host, std::uint16_t proxy_port,
                                                   std::string_view user, std::string_view password,
                                                   std::string_view target_host, std::uint16_t target_port)
    : simple_asyn_server_socket(
          create_socks_listener({STRING_EX(proxy_host), proxy_port, STRING_EX(user), STRING_EX(password)},
                                target_host, target_port)) {}

} // namespace plugin_support

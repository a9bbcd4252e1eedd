// Sockets that accept connections. Nothing in the program uses them: it only connects, with socket_device.h.
#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_tcp_listener.h"

#include <string>

namespace plugin_support {

class asyn_io_operation;

// A listening socket. Each accept attaches one connection to its operation (take_accepted_socket). For the
// frame thread only.
class simple_asyn_server_socket {
public:
    simple_asyn_server_socket(const simple_asyn_server_socket&) = delete;
    simple_asyn_server_socket& operator=(const simple_asyn_server_socket&) = delete;
    virtual ~simple_asyn_server_socket() = default;

    // Starts to listen. Once that has completed, get_local_address returns where peers can connect.
    HRESULT listen(std::uint16_t port, asyn_io_operation& operation);
    HRESULT accept(asyn_io_operation& operation);
    HRESULT close() { return listener_->Close(); }
    HRESULT get_local_address(std::string& address, std::uint16_t& port) const;

protected:
    explicit simple_asyn_server_socket(com_ptr<IAsynTcpListener> listener);

private:
    const com_ptr<IAsynTcpListener> listener_;
};

// Listens on every address of this machine.
class asyn_server_socket final : public simple_asyn_server_socket {
public:
    asyn_server_socket();
};

// Listens on a SOCKS5 proxy, for one connection from the target. The proxy chooses the port.
class socks_asyn_server_socket final : public simple_asyn_server_socket {
public:
    socks_asyn_server_socket(std::string_view proxy_host, std::uint16_t proxy_port, std::string_view user,
                             std::string_view password, std::string_view target_host,
                             std::uint16_t target_port);
};

} // namespace plugin_support

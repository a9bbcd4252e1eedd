#pragma once

#include "interfaces/asyn_tcp_listener.h"
#include "interfaces/com_ptr.h"

#include <string>

namespace plugin_support {

class asyn_io_operation;

// Listens for connections. Each accept brings one, which its operation then has (take_accepted_socket).
// Everything here belongs to the frame thread.
class simple_asyn_server_socket {
public:
    simple_asyn_server_socket(const simple_asyn_server_socket&) = delete;
    simple_asyn_server_socket& operator=(const simple_asyn_server_socket&) = delete;
    virtual ~simple_asyn_server_socket() = default;

    HRESULT listen(std::uint16_t port, asyn_io_operation& operation); // at every address of this machine
    HRESULT accept(asyn_io_operation& operation);
    HRESULT close() { return listener_->Close(); }
    HRESULT get_local_address(std::string& address, std::uint16_t& port) const;

protected:
    explicit simple_asyn_server_socket(com_ptr<IAsynTcpListener> listener);

private:
    const com_ptr<IAsynTcpListener> listener_;
};

class asyn_server_socket final : public simple_asyn_server_socket {
public:
    asyn_server_socket();
};

} // namespace plugin_support

#pragma once

#include "framework/devices/tcp_socket.h"
#include "framework/layers/socket_layer.h"
#include "framework/proxy/socks_wrapper.h"
#include "interfaces/frame/asyn_proxy_tcp_socket.h"

namespace framework {

// A TCP connection through a SOCKS5 proxy. Its inner socket is the connection to the proxy: the negotiation
// runs on it first, the client's transfers afterwards. It negotiates once until it is closed.
class CAsynSock5TcpSocket final
    : public socket_layer<platform::com_object<IAsynProxyTcpSocket, IAsynTcpPeerInfo>, CAsynTcpSocket> {
public:
    CAsynSock5TcpSocket(singleton_instance& engine, plugin_support::proxy_info proxy)
        : socket_layer(platform::make_object<CAsynTcpSocket>(engine)), manager_(engine.io_manager),
          proxy_(std::move(proxy)) {}

    HRESULT Connect(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                    std::uint16_t port, std::int32_t priority) override;
    HRESULT ConnectToProxy(IAsynIoOperation* operation) override;
    HRESULT Close() override;

    HRESULT Read(IAsynIoOperation* operation) override { return inner_->Read(operation); }
    HRESULT Write(IAsynIoOperation* operation) override { return inner_->Write(operation); }
    HRESULT ReadComplete(IAsynIoOperation* operation) override { return inner_->ReadComplete(operation); }
    HRESULT WriteComplete(IAsynIoOperation* operation) override { return inner_->WriteComplete(operation); }
    HRESULT HasPeerClosed() override { return inner_->HasPeerClosed(); }
    HRESULT GetBytesUnderWay(std::uint32_t* bytes) override { return inner_->GetBytesUnderWay(bytes); }

private:
    void* find_other_interface(const guid& id) override;
    HRESULT negotiate(IAsynIoOperation* operation, std::optional<socks_request> request,
                      std::int32_t priority);

    asyn_io_manager& manager_;
    const plugin_support::proxy_info proxy_;
    request_ptr negotiator_; // from a connect until Close
};

} // namespace framework

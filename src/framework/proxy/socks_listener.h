#pragma once

#include "framework/devices/tcp_socket.h"
#include "framework/proxy/socks_wrapper.h"
#include "interfaces/frame/asyn_tcp_listener.h"

namespace framework {

// A port that a SOCKS5 proxy opens for one connection from a known peer (BIND). Open completes with the
// proxy's first reply and Accept with its second; the connection to the proxy then is the accepted one.
// Further accepts complete with -1.
class CAsynSock5TcpListener final : public platform::com_object<IAsynTcpListener2> {
public:
    CAsynSock5TcpListener(singleton_instance& engine, plugin_support::proxy_info proxy, socks_address peer)
        : engine_(engine), proxy_(std::move(proxy)), peer_(std::move(peer)) {}

    // The proxy chooses the address and the port.
    HRESULT Open(std::uint16_t, IAsynIoOperation* operation) override;
    HRESULT Open2(std::uint32_t, std::uint16_t port, IAsynIoOperation* operation) override {
        return Open(port, operation);
    }
    HRESULT GetLocalAddress(IStringSetter* address, std::uint16_t* port) override;
    HRESULT Accept(IAsynIoOperation* operation) override;
    HRESULT Close() override;

private:
    void* find_other_interface(const guid& id) override;
    bool in_frame_thread() const { return engine_.io_manager.in_frame_thread(); }
    bool is_open() const { return negotiator_ != nullptr; }
    void negotiate(CAsynIoOperation& client, socks_negotiation negotiation,
                   socks_wrapper::success_callback on_success);

    singleton_instance& engine_;
    const plugin_support::proxy_info proxy_;
    const socks_address peer_;
    socks_address bound_address_;
    bool can_accept_ = false;            // from the first reply until an Accept
    com_ptr<CAsynTcpSocket> connection_; // to the proxy, until an Accept hands it over
    request_ptr negotiator_;             // of the last Open or Accept; null while closed
};

} // namespace framework

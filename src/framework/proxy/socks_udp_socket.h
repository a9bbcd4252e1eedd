#pragma once

#include "framework/devices/datagram_device.h"
#include "framework/devices/socket_device.h"
#include "framework/proxy/socks_wrapper.h"
#include "interfaces/frame/asyn_frame.h"
#include "interfaces/frame/asyn_udp_socket.h"

namespace framework {

// Datagrams through the UDP relay of a SOCKS5 proxy (UDP ASSOCIATE). The association lasts as long as the TCP
// connection on which it was negotiated. The socket is bound once and has one read and one write at a time;
// Close is final and completes what is outstanding with E_ABORT. A bind in progress keeps the object alive.
class CAsynSock5UdpSocket final : public platform::com_object<IAsynUdpSocket2, IAsynIoOperationEvents> {
public:
    CAsynSock5UdpSocket(IAsynFrame& frame, singleton_instance& engine, plugin_support::proxy_info proxy)
        : frame_(frame), manager_(engine.io_manager), proxy_(std::move(proxy)), control_(engine),
          datagrams_(engine) {}

    HRESULT BindAsync(std::uint32_t address, std::uint16_t port, IAsynIoOperation* operation) override;
    // Returns the address of the relay.
    HRESULT GetLocalAddress(std::uint32_t* address, std::uint16_t* port) override;
    HRESULT Read(IAsynIoOperation* operation) override;
    HRESULT Write(IAsynIoOperation* operation) override;
    HRESULT ReadComplete(IAsynIoOperation*) override { return E_NOTIMPL; }
    HRESULT WriteComplete(IAsynIoOperation*) override { return E_NOTIMPL; }
    HRESULT Close() override;

private:
    enum class state { unbound, associating, resolving, ready, failed, closed };

    HRESULT associate(platform::endpoint local);
    HRESULT OnIoComplete(IAsynIoOperation* step) override;
    void on_associated();
    void on_resolved();
    void finish_bind(std::int32_t error);
    HRESULT check_transfer(const CAsynIoOperation* client, const request_ptr& previous) const;

    IAsynFrame& frame_;
    asyn_io_manager& manager_;
    const plugin_support::proxy_info proxy_;
    state state_ = state::unbound;
    socks_address relay_address_; // as the proxy gave it
    platform::endpoint relay_;
    com_ptr<IAsynIoOperation> bind_;      // the client's, while the bind is in progress
    com_ptr<IAsynIoOperation> bind_step_; // our own, for the negotiation and the look-up
    asyn_socket_device control_;
    asyn_datagram_device datagrams_;
    request_ptr negotiator_;
    request_ptr read_;
    request_ptr write_;
};

} // namespace framework

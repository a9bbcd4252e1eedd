#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_tcp_socket.h"

namespace framework {

// The base of TCP sockets that work through another one: addresses and options are those of the inner socket.
// `Object` is the COM base that brings IAsynTcpSocket, such as with_complete_io<IAsynSSLSocket>.
template <class Object, class Inner = IAsynTcpSocket>
class socket_layer : public Object {
public:
    HRESULT GetLocalAddress(std::uint32_t* address, std::uint16_t* port) override {
        return inner_->GetLocalAddress(address, port);
    }
    HRESULT GetPeerAddress(std::uint32_t* address, std::uint16_t* port) override {
        return inner_->GetPeerAddress(address, port);
    }
    HRESULT SetSocketParam(std::int32_t receive_timeout) override {
        return inner_->SetSocketParam(receive_timeout);
    }
    HRESULT SetRecvBufferSize(std::uint32_t size) override { return inner_->SetRecvBufferSize(size); }

protected:
    explicit socket_layer(com_ptr<Inner> inner) : inner_(std::move(inner)) {}

    const com_ptr<Inner> inner_;
};

} // namespace framework

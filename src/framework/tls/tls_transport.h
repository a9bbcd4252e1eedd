#pragma once

#include "framework/tls/tls_session.h"
#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_frame.h"
#include "interfaces/frame/asyn_io_operation.h"
#include "interfaces/frame/asyn_tcp_socket.h"

#include <functional>
#include <string_view>

namespace framework {

// Carries the encrypted bytes of one TLS connection over its inner socket, one request at a time. For the
// frame thread, but any thread may stop and destroy it.
class tls_transport {
public:
    enum class request { none, connect, send, receive };
    using callback = std::function<void(request completed, std::int32_t error, std::uint32_t bytes)>;

    // Throws std::bad_alloc if the operations or the receive buffer cannot be allocated.
    tls_transport(IAsynFrame& frame, IAsynTcpSocket& socket, callback on_complete);
    ~tls_transport();

    // Waits for a callback that is running on another thread. There is none after this.
    void stop();

    // These start a request, and return the inner socket's result.
    HRESULT connect(std::string_view host, std::uint16_t port, std::int32_t priority);
    HRESULT send(tls_session& session); // takes its output, or the first part of a long one
    HRESULT receive();

    // Returns the bytes that the last receive has brought. Only the next receive overwrites them.
    std::span<const char> received() const;

    // Sends the session's output without waiting for the result, just before the socket is closed. Does
    // nothing during a connect or a send: an alert inside a half-sent record would look like damage.
    void send_last(tls_session& session);

private:
    class sink;

    com_ptr<IAsynIoOperation> create_operation();
    bool load_output(tls_session& session);
    HRESULT started(request kind, HRESULT result);
    void complete(IAsynIoOperation& operation);

    IAsynFrame& frame_;
    IAsynTcpSocket& socket_;
    const callback on_complete_;
    const com_ptr<sink> sink_;
    const com_ptr<IAsynIoOperation> sender_; // also connects
    const com_ptr<IAsynIoOperation> receiver_;
    request pending_ = request::none;
};

} // namespace framework

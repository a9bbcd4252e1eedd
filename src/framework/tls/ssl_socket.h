#pragma once

#include "framework/devices/complete_io_device.h"
#include "framework/devices/operation_object.h"
#include "framework/layers/socket_layer.h"
#include "framework/tls/tls_context.h"
#include "framework/tls/tls_transport.h"
#include "interfaces/frame/asyn_ssl_socket.h"

#include <optional>

namespace framework {

// The TLS client socket. It holds the caller's one request while it moves bytes between the session and the
// inner socket, and posts that request back exactly once. The inner socket is busy only while a request is
// held. It is open from Connect or Handshake until Close; then it may connect again.
class CAsynSSLSocket final : public socket_layer<with_complete_io<IAsynSSLSocket, IAsynSSLServerInfo>> {
public:
    // `context` belongs to `frame`.
    CAsynSSLSocket(IAsynFrame* frame, tls_context& context, IAsynTcpSocket* inner)
        : socket_layer(inner), frame_(frame), context_(context) {}

    HRESULT Connect(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                    std::uint16_t port, std::int32_t priority) override;
    HRESULT Handshake(IAsynIoOperation* operation) override;
    HRESULT Read(IAsynIoOperation* operation) override;
    HRESULT Write(IAsynIoOperation* operation) override;
    HRESULT Close() override;

    HRESULT SetServerName(std::uint32_t length, const char* name) override;
    HRESULT HasClosingAlert() override;
    HRESULT ResumeSession(IAsynSSLSocket* other) override;

private:
    // The caller's request. Its operation counts as pending while it is held here.
    struct held_request {
        com_ptr<CAsynIoOperation> operation; // null while there is none
        request_type type = request_type::none;
        std::span<char> window; // of a read or write
    };

    ~CAsynSSLSocket() override;

    void* find_other_interface(const guid& id) override;
    bool in_frame_thread() const override { return frame_->IsInAsynFrameThread() == S_OK; }
    bool is_open() const { return transport_.has_value(); }

    HRESULT check_can_open(IAsynIoOperation* operation) const;
    void open(IAsynIoOperation* operation, std::string_view server_name);
    void release_connection();
    std::string peer_name() const;

    HRESULT hold_transfer(IAsynIoOperation* operation, request_type type);
    void drop_request();
    void finish(std::int32_t error, std::size_t bytes = 0);
    void log_failure(std::string_view reason) const;

    // Each finishes the held request or starts the inner request that it needs next. They return a failure,
    // and leave the request held, if neither is possible.
    HRESULT advance();
    HRESULT advance_handshake();
    HRESULT advance_read();
    HRESULT advance_write();

    void on_inner_complete(tls_transport::request completed, std::int32_t error, std::uint32_t bytes);

    const com_ptr<IAsynFrame> frame_;
    tls_context& context_;
    std::string server_name_;         // for Handshake
    com_ptr<CAsynSSLSocket> resumed_; // for the next handshake; may be null
    held_request request_;

    // While the socket is open.
    std::string connected_name_; // what the certificate must match
    std::optional<tls_session> session_;
    std::optional<tls_transport> transport_;
    bool established_ = false;
};

} // namespace framework

#include "framework/tls/ssl_socket.h"

#include "interfaces/frame/layer_errors.h"
#include "platform/debug_text.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/machine/address_text.h"

namespace framework {

using platform::catch_bad_alloc;

// Other threads may not call the inner socket; there it closes with its own last reference.
CAsynSSLSocket::~CAsynSSLSocket() {
    if (in_frame_thread())
        Close();
    else
        release_connection();
}

void* CAsynSSLSocket::find_other_interface(const guid& id) {
    return id == IAsynTcpSocket::iid ? static_cast<IAsynTcpSocket*>(this) : nullptr;
}

HRESULT CAsynSSLSocket::SetServerName(std::uint32_t length, const char* name) {
    if (length != 0 && !name) return E_INVALIDARG;
    return catch_bad_alloc([&] { server_name_ = std::string_view(name, length); });
}

HRESULT CAsynSSLSocket::HasClosingAlert() {
    return session_ && session_->has_closing_alert() ? S_OK : S_FALSE;
}

HRESULT CAsynSSLSocket::ResumeSession(IAsynSSLSocket* other) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    resumed_ = dynamic_cast<CAsynSSLSocket*>(other);
    return resumed_ ? S_OK : E_INVALIDARG;
}

HRESULT CAsynSSLSocket::Connect(IAsynIoOperation* operation, std::uint32_t host_length, const char* host,
                                std::uint16_t port, std::int32_t priority) {
    if (const HRESULT checked = check_can_open(operation); failed(checked)) return checked;
    if (host_length == 0 || !host) return E_INVALIDARG;
    const HRESULT result = catch_bad_alloc([&] {
        open(operation, {host, host_length});
        return transport_->connect({host, host_length}, port, priority);
    });
    if (failed(result)) {
        drop_request();
        release_connection();
    }
    return result;
}

HRESULT CAsynSSLSocket::Handshake(IAsynIoOperation* operation) {
    if (const HRESULT checked = check_can_open(operation); failed(checked)) return checked;
    const HRESULT opened =
        catch_bad_alloc([&] { open(operation, server_name_.empty() ? peer_name() : server_name_); });
    if (failed(opened)) return opened;
    return failed(advance()) ? E_FAIL : S_OK;
}

HRESULT CAsynSSLSocket::Read(IAsynIoOperation* operation) {
    if (const HRESULT held = hold_transfer(operation, request_type::receive); failed(held)) return held;
    const HRESULT result = advance();
    if (failed(result)) drop_request();
    return result;
}

HRESULT CAsynSSLSocket::Write(IAsynIoOperation* operation) {
    if (const HRESULT held = hold_transfer(operation, request_type::send); failed(held)) return held;
    const HRESULT result =
        catch_bad_alloc([&] { return session_->write(request_.window) ? advance_write() : E_FAIL; });
    if (failed(result)) finish(layer_aborted);
    return S_OK;
}

HRESULT CAsynSSLSocket::Close() {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!is_open()) return E_UNEXPECTED;
    session_->shut_down();
    transport_->send_last(*session_); // the closing alert, or the one that says why the session failed
    release_connection();
    inner_->Close();
    cancel_complete_io(); // last: the sinks that this releases may own the socket
    return S_OK;
}

// Returns S_OK if Connect or Handshake may start with this operation.
HRESULT CAsynSSLSocket::check_can_open(IAsynIoOperation* operation) const {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (is_open()) return E_UNEXPECTED;
    const CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    return started && !started->is_busy() ? S_OK : E_INVALIDARG;
}

void CAsynSSLSocket::open(IAsynIoOperation* operation, std::string_view server_name) {
    connected_name_ = server_name;
    session_.emplace(context_.get(), connected_name_);
    // A resumed session has no certificate to check, so it must be one that was checked for this name.
    if (const com_ptr<CAsynSSLSocket> other = std::exchange(resumed_, nullptr);
        other && other->established_ && other->connected_name_ == connected_name_)
        session_->resume(*other->session_);
    transport_.emplace(*frame_, *inner_, std::bind_front(&CAsynSSLSocket::on_inner_complete, this));
    request_ = {CAsynIoOperation::from(operation), request_type::connect};
    request_.operation->record().begin(request_.type, {});
}

void CAsynSSLSocket::release_connection() {
    if (transport_) transport_->stop(); // before anything that its callback uses is changed
    transport_.reset();
    session_.reset();
    established_ = false;
    if (request_.operation) finish(layer_aborted);
}

// Returns the peer's dotted address, or an empty text if the inner socket is not connected.
std::string CAsynSSLSocket::peer_name() const {
    std::uint32_t address = 0;
    std::uint16_t port = 0;
    return succeeded(inner_->GetPeerAddress(&address, &port)) ? plugin_support::ip_to_string(address) : "";
}

// Returns S_OK if the read or write is now the held request.
HRESULT CAsynSSLSocket::hold_transfer(IAsynIoOperation* operation, request_type type) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!is_open()) return E_UNEXPECTED;
    vorhelm_assert(established_);
    vorhelm_assert(!request_.operation);
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (!started || started->is_busy() || !started->has_buffer_window()) return E_INVALIDARG;
    request_ = {
        started, type, {started->record().buffer() + started->window_offset(), started->window_length()}};
    started->record().begin(type, {});
    return S_OK;
}

// Gives the operation back without a completion, when the call that started it fails.
void CAsynSSLSocket::drop_request() {
    if (request_.operation) std::exchange(request_, {}).operation->record().undo_begin();
}

void CAsynSSLSocket::finish(std::int32_t error, std::size_t bytes) {
    const held_request finished = std::exchange(request_, {});
    finished.operation->SetIoResult(error, static_cast<std::uint32_t>(bytes));
    finished.operation->take_record().post();
}

void CAsynSSLSocket::log_failure(std::string_view reason) const {
    platform::write_debug_text("TLS with " + connected_name_ + " failed: " + std::string(reason));
}

HRESULT CAsynSSLSocket::advance() {
    return catch_bad_alloc([&] {
        if (request_.type == request_type::receive) return advance_read();
        return request_.type == request_type::send ? advance_write() : advance_handshake();
    });
}

HRESULT CAsynSSLSocket::advance_handshake() {
    const bool finished = session_->handshake();
    if (session_->has_failed()) {
        log_failure(session_->failure());
        return E_FAIL;
    }
    if (session_->output_size() != 0) return transport_->send(*session_);
    if (!finished) return transport_->receive();
    established_ = true;
    finish(0);
    return S_OK;
}

HRESULT CAsynSSLSocket::advance_read() {
    if (const std::size_t bytes = session_->read(request_.window)) {
        finish(0, bytes);
    } else if (session_->has_closing_alert()) {
        finish(layer_connection_ended);
    } else if (session_->has_failed()) {
        log_failure(session_->failure());
        finish(layer_connection_ended);
    } else {
        // A record without plaintext may have needed an answer.
        return session_->output_size() != 0 ? transport_->send(*session_) : transport_->receive();
    }
    return S_OK;
}

HRESULT CAsynSSLSocket::advance_write() {
    if (session_->output_size() != 0) return transport_->send(*session_);
    finish(0, request_.window.size());
    return S_OK;
}

void CAsynSSLSocket::on_inner_complete(tls_transport::request completed, std::int32_t error,
                                       std::uint32_t bytes) {
    if (completed == tls_transport::request::connect) {
        if (error != 0) return finish(error);
    } else if (error != 0 || bytes == 0) {
        if (!established_)
            log_failure("the connection ended in the handshake, error " + std::to_string(error));
        return finish(layer_connection_ended);
    }
    if (completed == tls_transport::request::receive) session_->set_input(transport_->received());
    if (failed(advance())) finish(layer_aborted);
}

} // namespace framework

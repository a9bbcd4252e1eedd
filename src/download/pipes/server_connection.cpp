/*
 * Carries bytes through a stack of socket devices that grows as the connection advances: SOCKS
 * goes in at construction, TLS once the server is reached, and the speed limit last. Each
 * completed operation enters through on_io_complete, which either starts the next internal step
 * or, when nothing is running any more, tells the listener. Failures are kept in ending_ instead
 * of being thrown, and the listener learns of them in the same way as of success. What was
 * received stays in the receiver's buffer, and input_ is a view of the part not yet consumed.
 */
#include "download/pipes/server_connection.h"

#include "download/pipes/http/http_answer.h"
#include "download/pipes/http/http_request.h"
#include "interfaces/frame/layer_errors.h"
#include "platform/error.h"
#include "plugin_support/base/assertion.h"

#include <cstring>

namespace ferrant {
namespace {

using namespace plugin_support;

// The buffer doubles whenever a read fills it: a small file needs little memory, and a fast stream few reads.
constexpr std::uint32_t first_buffer_size = 16 * 1024;
constexpr std::uint32_t max_buffer_size = 512 * 1024;
// A head of the greatest size must fit with room to spare, because receive needs at least one free
// byte.
static_assert(max_buffer_size > http_answer_reader::max_head_size);

asyn_io_operation* checked(asyn_io_operation* operation) {
    if (!operation) throw std::bad_alloc();
    return operation;
}

char* buffer_of(const asyn_io_operation& operation) {
    char* data = nullptr;
    operation.get()->GetOpBuffer(&data, nullptr);
    return data;
}

// Gives the operation a buffer of this size that begins with the bytes, and returns them.
std::string_view fill_buffer(asyn_io_operation& operation, std::uint32_t size, std::string_view bytes) {
    if (failed(operation.get()->NewOpBuffer(size))) throw std::bad_alloc();
    char* const data = buffer_of(operation);
    // The bytes may overlap their destination, since receive passes what is left in the same
    // operation's buffer.
    if (!bytes.empty()) std::memmove(data, bytes.data(), bytes.size());
    return {data, bytes.size()};
}

} // namespace

server_connection::server_connection(server_route route, ISpeedLimit* limit, listener& owner,
                                     const server_connection* resumed)
    : route_(std::move(route)), limit_(limit), resumed_(resumed), owner_(owner),
      sender_(checked(create_operation(0))), receiver_(checked(create_operation(0))),
      buffer_size_(first_buffer_size), device_(std::make_unique<asyn_socket_device_imp>()) {
    const proxy_info& proxy = route_.proxy;
    if (proxy.proxy_type == SOCKS5_PROXY)
        device_ = std::make_unique<asyn_socks_socket_device>(std::move(device_), proxy.host, proxy.port,
                                                             proxy.user, proxy.password);
    // A given address replaces the host only for connecting. The TLS handshake still gets the
    // host.
    const std::string& target = route_.address.empty() ? route_.host : route_.address;
    // If this fails at once, the listener is not called, so the owner has to look at ending()
    // after construction.
    start(route_.has_http_proxy() ? device_->connect(proxy.host, proxy.port, *sender_)
                                  : device_->connect(target, route_.port, *sender_));
}

std::uint32_t server_connection::server_ip() const {
    sockaddr_in address{};
    return !route_.has_proxy() && device_->get_remote_address(address) ? address.sin_addr.s_addr : 0;
}

// Only the view shrinks. The next receive moves the remaining bytes to the front of the buffer.
void server_connection::consume(std::size_t length) {
    debug_assert(length <= input_.size());
    input_.remove_prefix(length);
}

bool server_connection::is_safe_to_send() const {
    // The request for a tunnel is meant for the proxy, and goes out before TLS can begin.
    return tls_ || route_.tls != encryption::from_the_start || stage_ == stage::tunneling;
}

void server_connection::send(std::string_view bytes) {
    vorhelm_assert(!is_busy_ && !ending_);
    debug_assert(is_safe_to_send());
    send_offset_ = 0;
    send_length_ = static_cast<std::uint32_t>(bytes.size());
    // The bytes are copied, so the caller's memory may go as soon as this returns.
    fill_buffer(*sender_, send_length_, bytes);
    start(device_->send(*sender_, send_length_, 0));
}

void server_connection::receive() {
    vorhelm_assert(!is_busy_ && !ending_);
    // From 16 KiB the size can double five times, up to 512 KiB.
    if (was_buffer_filled_ && buffer_size_ < max_buffer_size) {
        buffer_size_ *= 2;
        input_ = fill_buffer(*receiver_, buffer_size_, std::string(input_)); // the old buffer goes first
    } else {
        input_ = fill_buffer(*receiver_, buffer_size_, input_);
    }
    const auto kept = static_cast<std::uint32_t>(input_.size());
    // Whoever receives must consume enough first: a full buffer of the greatest size leaves no
    // room to read into.
    vorhelm_assert(kept < buffer_size_);
    start(device_->recv(*receiver_, buffer_size_ - kept, kept));
}

void server_connection::start(HRESULT started) {
    is_busy_ = succeeded(started);
    if (!is_busy_) end(started);
}

void server_connection::on_io_complete(asyn_io_operation* operation) {
    std::int32_t error = 0;
    std::uint32_t bytes = 0;
    operation->get()->GetIoResult(&error, &bytes);
    // Cleared first, because on_complete may start another operation, which sets it again.
    is_busy_ = false;
    if (failed(platform::catch_bad_alloc([&] { on_complete(operation->type, error, bytes); })))
        ending_ = pipe_failure::passing("no memory", platform::not_enough_memory);
    // Must stay the last statement, as the listener may destroy this connection.
    if (!is_busy_) owner_.on_connection_ready();
}

void server_connection::on_complete(io_type type, std::int32_t error, std::uint32_t bytes) {
    // A send or receive that completes without bytes means the end of the stream, even without an
    // error.
    if (error != 0 || (type != io_type::connect && bytes == 0)) {
        // TLS ends every stream with the same error.
        has_ended_cleanly_ = type == io_type::receive && (tls_ ? tls_->has_closing_alert() : error == 0);
        return end(error);
    }
    if (type == io_type::send) return on_sent(bytes);
    if (type == io_type::receive) return on_received(bytes);
    // The connect and the handshake both use sender_ and both arrive here. The stage tells them
    // apart.
    if (stage_ == stage::handshaking) return establish();
    if (!route_.has_http_proxy() || route_.ends_at_proxy()) return enter();
    stage_ = stage::tunneling;
    tunnel_answer_.emplace();
    send(make_tunnel_request(route_.host, route_.port, route_.proxy));
}

void server_connection::on_sent(std::uint32_t bytes) {
    send_offset_ += bytes;
    // A send may take only a part: after 600 of 1000 bytes, the remaining 400 go out from offset
    // 600.
    if (send_offset_ < send_length_)
        start(device_->send(*sender_, send_length_ - send_offset_, send_offset_));
    else if (stage_ == stage::tunneling)
        receive();
}

void server_connection::on_received(std::uint32_t bytes) {
    input_ = {input_.data(), input_.size() + bytes};
    was_buffer_filled_ = input_.size() == buffer_size_;
    if (stage_ == stage::tunneling) on_tunnel_answer();
}

void server_connection::on_tunnel_answer() {
    // Bytes after the proxy's head stay in the input, where start_tls will find and refuse them.
    consume(tunnel_answer_->read(input_).consumed);
    if (!tunnel_answer_->has_head() && !tunnel_answer_->is_broken()) return receive();
    // Any status from 200 to 299 opens the tunnel. A 407, for example, gives 4 and ends the
    // connection.
    if (tunnel_answer_->has_head() && tunnel_answer_->head().status / 100 != 2)
        ending_ = failure_of_status(tunnel_answer_->head().status, "the proxy has refused");
    else if (!tunnel_answer_->has_head())
        ending_ = pipe_failure::passing("the proxy's answer is broken");
    else
        enter();
    tunnel_answer_.reset();
}

// Goes on with the server, which the connection has reached.
void server_connection::enter() {
    if (route_.tls == encryption::from_the_start)
        start_tls();
    else
        establish();
}

void server_connection::start_tls() {
    // An established connection with a limit cannot get TLS any more, because the limit would then
    // lie below it.
    vorhelm_assert(!is_busy_ && !ending_ && !tls_ && (stage_ != stage::established || !limit_));
    // The client speaks first. What came before that would count as protected.
    if (!input_.empty()) {
        ending_ = pipe_failure::passing("the server or proxy has sent something before TLS");
        return;
    }
    stage_ = stage::handshaking;
    auto tls = std::make_unique<asyn_ssl_socket_device>(std::move(device_));
    const HRESULT started = tls->handshake(*sender_, route_.host, resumed_ ? resumed_->tls_ : nullptr);
    tls_ = tls.get();
    // From the move above until here device_ is null, so it has to be set before end closes it.
    device_ = std::move(tls);
    is_busy_ = succeeded(started);
    // A plain E_FAIL is turned into the code that end takes for a failed handshake, which is
    // final.
    if (!is_busy_) end(started == E_FAIL ? layer_aborted : started);
}

// The limit goes over TLS: below it, a read would be charged for all that TLS asks for in advance.
void server_connection::establish() {
    stage_ = stage::established;
    if (limit_) device_ = std::make_unique<limit_asyn_socket_device>(std::move(device_), limit_.get());
}

// Closes at once, because an FTP server may await its client's end of a data connection before it says more.
void server_connection::end(std::int32_t error) {
    device_->close();
    const std::int32_t code = error != 0 ? error : pipe_failure::no_code;
    // Other errors during a handshake, such as a lost connection, count as passing.
    if (stage_ == stage::handshaking && error == layer_aborted)
        ending_ = pipe_failure::final("the TLS handshake has failed", code);
    else
        ending_ = pipe_failure::passing(
            stage_ == stage::established ? "the connection has ended" : "no connection", code);
}

} // namespace ferrant

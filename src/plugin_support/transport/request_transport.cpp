#include "plugin_support/transport/request_transport.h"

#include "platform/error.h"
#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/machine/address_text.h"
#include "plugin_support/transport/no_server.h"

#include <algorithm>

namespace plugin_support {
namespace {

constexpr std::uint32_t max_piece_length = 65'535;
constexpr std::int32_t call_refused = -1;

request_error error_of(request_stage stage) {
    switch (stage) {
    case request_stage::connecting: return request_error::connect_failed;
    case request_stage::sending: return request_error::send_failed;
    default: return request_error::receive_failed;
    }
}

std::string text_of(request_error code) {
    switch (code) {
    case request_error::timed_out: return "no answer in time";
    case request_error::connect_failed: return "cannot connect";
    case request_error::send_failed: return "cannot send";
    case request_error::receive_failed: return "the connection has ended";
    case request_error::bad_reply: return "the reply is not usable";
    case request_error::bad_checksum: return "the reply does not match the key";
    case request_error::not_prepared: return "the request cannot be prepared";
    }
    return {};
}

std::unique_ptr<asyn_socket_device> make_device(const server_route& route, ISpeedLimit* write_limit) {
    std::unique_ptr<asyn_socket_device> device = std::make_unique<asyn_socket_device_imp>();
    if (const proxy_info& proxy = route.proxy; route.has_socks_proxy())
        device = std::make_unique<asyn_socks_socket_device>(std::move(device), proxy.host, proxy.port,
                                                            proxy.user, proxy.password);
    if (route.is_tls) device = std::make_unique<asyn_ssl_socket_device>(std::move(device));
    if (write_limit)
        device = std::make_unique<limit_asyn_socket_device>(std::move(device), nullptr, write_limit);
    return device;
}

// Copies as much of head and body, from the position, as fits in a piece. Returns the number of bytes.
std::size_t copy_piece(std::string_view head, std::string_view body, std::size_t position, char* piece) {
    const std::size_t in_head = std::min(position, head.size());
    const std::size_t copied = head.copy(piece, max_piece_length, in_head);
    return copied + body.copy(piece + copied, max_piece_length - copied, position - in_head);
}

} // namespace

std::string request_failure::to_string() const {
    std::string text = text_of(code);
    if (detail != 0) text += " (error " + std::to_string(detail) + ')';
    if (http_status != 0) text += " (HTTP status " + std::to_string(http_status) + ')';
    return text;
}

request_transport::request_transport(com_ptr<ISpeedLimit> write_limit)
    : write_limit_(std::move(write_limit)) {}

request_transport::~request_transport() {
    delete_all_operations(); // before the device is closed, which would complete them
}

void request_transport::reset() {
    end_request();
    close_connection();
}

void request_transport::close_connection() {
    vorhelm_assert(!is_busy());
    device_ = nullptr;
}

bool request_transport::is_server_unreachable(const request_failure& failure) const {
    return failure.stage == request_stage::connecting && failure.detail != call_refused &&
           !route_.has_proxy();
}

std::optional<std::string> request_transport::peer_address() const {
    sockaddr_in address{};
    if (!device_ || !device_->get_remote_address(address)) return std::nullopt;
    return sockaddr_ip_to_string(address);
}

std::uint32_t request_transport::time_stalled() {
    const std::uint32_t now = platform::tick();
    const std::uint32_t under_way = request_ && device_ ? device_->bytes_under_way() : 0;
    if (request_ && std::exchange(request_->under_way, under_way) != under_way) last_activity_ = now;
    return now - last_activity_;
}

void request_transport::start_request(const server_route& route, std::string body, reply_reader reply) {
    vorhelm_assert(!is_busy() && !(route.is_tls && route.has_http_proxy()));
    last_activity_ = platform::tick();
    if (route != route_ || (device_ && device_->has_peer_closed())) close_connection();
    route_ = route;
    asyn_io_operation* const operation = create_operation(max_piece_length);
    if (!operation) return fail({request_error::not_prepared});
    request_ = request{.body = std::move(body), .reply = std::move(reply), .operation = operation};
    if (device_)
        begin_sending();
    else if (may_connect())
        connect();
}

void request_transport::permit_connection(bool is_permitted) {
    if (!request_ || request_->stage != request_stage::idle) return;
    is_permitted ? connect() : fail_stage(request_error::connect_failed);
}

void request_transport::connect() {
    request_->stage = request_stage::connecting;
    if (is_no_server(route_.server.host)) {
        request_->operation->get()->SetIoResult(platform::socket_connection_refused, 0);
        return check_started(request_->operation->post_complete());
    }
    device_ = make_device(route_, write_limit_.get());
    if (!has_receive_timeout_) device_->set_option(-1);
    const server_address target =
        route_.has_http_proxy() ? server_address{route_.proxy.host, route_.proxy.port} : route_.server;
    check_started(device_->connect(target.host, target.port, *request_->operation, connect_priority));
}

void request_transport::begin_sending() {
    request_->stage = request_stage::sending;
    request_->head = make_head();
    send_next();
}

// The head shares its piece with the body, so that a short request is one write and one packet.
void request_transport::send_next() {
    request& current = *request_;
    if (current.sent == current.piece_end) {
        current.piece_start = current.sent;
        current.piece_end +=
            copy_piece(current.head, current.body, current.sent, current.operation->buffer());
    }
    if (current.sent == current.piece_end) return current.reply.is_complete() ? finish() : receive_next();
    check_started(device_->send(*current.operation,
                                static_cast<std::uint32_t>(current.piece_end - current.sent),
                                static_cast<std::uint32_t>(current.sent - current.piece_start)));
}

void request_transport::receive_next() {
    request_->stage = request_stage::receiving;
    const std::size_t length = std::min<std::size_t>(request_->reply.bytes_wanted(), max_piece_length);
    check_started(device_->recv(*request_->operation, static_cast<std::uint32_t>(length), 0));
}

void request_transport::on_io_complete(asyn_io_operation* operation) {
    vorhelm_assert(request_ && operation == request_->operation);
    last_activity_ = platform::tick();
    const auto [error, bytes] = operation->io_result();
    const request_stage stage = request_->stage;
    if (error != 0 || (stage != request_stage::connecting && bytes == 0))
        return fail_stage(error_of(stage), error);
    if (stage == request_stage::connecting) return begin_sending();
    if (stage == request_stage::receiving) return on_received({operation->buffer(), bytes});
    request_->sent += bytes;
    on_sent(bytes);
    debug_assert(request_ && operation == request_->operation); // on_sent must leave the transport alone
    send_next();
}

void request_transport::on_received(std::string_view bytes) {
    reply_reader& reply = request_->reply;
    if (failed(platform::catch_bad_alloc([&] { reply.feed(bytes); })))
        return fail_stage(request_error::not_prepared);
    if (reply.is_broken()) return fail_stage(request_error::bad_reply);
    reply.is_complete() ? finish() : receive_next();
}

void request_transport::finish() {
    reply_reader& reply = request_->reply;
    const bool is_last = reply.ends_connection();
    std::string content = std::move(reply).take_content();
    end_request();
    if (is_last) close_connection();
    on_reply(std::move(content));
}

void request_transport::on_timeout(std::uint32_t) {
    if (is_busy()) fail_stage(request_error::timed_out);
}

void request_transport::check_started(HRESULT result) {
    if (failed(result)) fail_stage(error_of(request_->stage), call_refused);
}

void request_transport::fail_stage(request_error code, std::int32_t detail) {
    const reply_reader& reply = request_->reply;
    fail({code, detail, request_->stage, reply.content_received(), reply.http_status()});
}

void request_transport::fail(request_failure failure) {
    end_request();
    close_connection(); // what is left of this reply must not be taken for the next
    on_failure(failure);
}

void request_transport::end_request() {
    kill_timers();
    delete_all_operations();
    request_.reset();
}

} // namespace plugin_support

#include "plugin_support/transport/cmd_tcp_handler.h"

namespace plugin_support {
namespace {

std::optional<std::string> encode(const cmd& command) {
    try {
        std::string bytes(2 * command.encoded_length() + 42, '\0'); // see cmd::encoded_length
        bytes.resize(command.encode(bytes.data(), bytes.size()));
        return bytes;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

// Returns the error, if there is one.
std::optional<request_error> decode(std::string_view bytes, cmd& response) {
    try {
        response.decode(bytes.data(), bytes.size());
        return std::nullopt;
    } catch (const std::exception& failure) {
        const bool is_checksum = failure.what() == std::string_view("crc check err!");
        return is_checksum ? request_error::bad_checksum : request_error::bad_reply;
    }
}

} // namespace

void cmd_tcp_handler::send_command(const cmd& command) {
    if (is_busy()) return;
    std::optional<std::string> bytes = encode(command);
    if (!bytes) return fail({request_error::not_prepared});
    response_ = command.create_response();

    const server_route next = choose_route();
    const bool is_wrapped = command.wrap_with_http() || next.has_proxy();
    wrapped_length_ = is_wrapped ? std::optional(bytes->size()) : std::nullopt;
    start_request(next, std::move(*bytes), make_reader());
}

reply_reader cmd_tcp_handler::make_reader() const {
    if (!response_) return reply_reader::for_nothing();
    if (!wrapped_length_)
        return reply_reader::for_bare_command(protocol_.header_length, protocol_.max_bare_length);
    return protocol_.needs_status_200 ? reply_reader::for_wrapped_command(protocol_.max_wrapped_length)
                                      : reply_reader::for_http(protocol_.max_wrapped_length);
}

std::string cmd_tcp_handler::make_head() {
    if (!wrapped_length_) return {};
    server_address host = route().server;
    if (!route().has_proxy()) host.host = peer_address().value_or(host.host);

    std::string head = route().request_line("POST", "/");
    head += "Host: " + host.to_string() + "\r\n";
    head += route().proxy_authorization_line();
    head += "Content-type: application/octet-stream\r\n";
    if (!protocol_.cookie.empty()) head += "Cookie: " + std::string(protocol_.cookie) + "\r\n";
    head += "Content-Length: " + std::to_string(*wrapped_length_) + "\r\n";
    head += protocol_.uses_proxy_connection ? route().connection_line() : "Connection: Keep-Alive\r\n";
    return head + "\r\n";
}

void cmd_tcp_handler::on_reply(std::string content) {
    const std::unique_ptr<cmd> response = std::move(response_); // the callback may send the next command
    if (!response) return on_no_response();
    if (const std::optional<request_error> error = decode(content, *response))
        return fail({.code = *error, .stage = request_stage::decoding, .received_total = content.size()});
    on_response(*response);
}

} // namespace plugin_support

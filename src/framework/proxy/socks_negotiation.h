#pragma once

#include "framework/proxy/socks_messages.h"
#include "interfaces/frame/layer_errors.h"
#include "plugin_support/url/proxy_info.h"

#include <utility>

namespace framework {

// The client's side of one SOCKS5 negotiation, without any I/O. Its user sends what take_output returns, then
// feeds it up to bytes_wanted bytes, and repeats that until it has ended. It never wants a byte beyond the
// last reply, so whatever follows stays in the socket.
class socks_negotiation {
public:
    // Greets the proxy, logs in if it asks for that, and then makes the request if there is one.
    socks_negotiation(plugin_support::proxy_info proxy, std::optional<socks_request> request);
    // Only waits for the second reply to a BIND request, which announces the peer.
    explicit socks_negotiation(plugin_support::proxy_info proxy) : proxy_(std::move(proxy)) {}

    const plugin_support::proxy_info& proxy() const { return proxy_; }

    bool has_output() const { return !output_.empty(); }
    // Returns the message to be sent next, once; empty if there is none.
    std::string take_output() { return std::exchange(output_, {}); }
    // Returns how many bytes the current reply still lacks; 0 once the negotiation has ended.
    std::size_t bytes_wanted() const { return has_ended() ? 0 : expected_ - input_.size(); }
    void feed(std::string_view bytes);

    bool has_ended() const { return stage_ == stage::ended; }
    // Return 0 or a layer_error, and its reason, which never contains the password.
    std::int32_t error() const { return error_; }
    const std::string& failure() const { return failure_; }
    // Returns where the proxy listens after a successful BIND or UDP ASSOCIATE.
    const socks_address& bound_address() const { return bound_address_; }

private:
    enum class stage { method, login, reply_header, reply_address, ended };

    void send(std::string message, stage next, std::size_t reply_size);
    void send_login();
    void send_request();
    void on_method_reply();
    void on_login_reply();
    void on_reply_header();
    void on_reply_address();
    void fail(std::string reason, layer_error error = layer_proxy_refused);
    std::uint8_t input_byte(std::size_t index) const { return static_cast<std::uint8_t>(input_[index]); }

    plugin_support::proxy_info proxy_;
    std::optional<socks_request> request_;
    stage stage_ = stage::reply_header;
    std::string output_;
    std::string input_;                         // the current reply so far
    std::size_t expected_ = request_res_header; // its size, as far as that is known
    std::int32_t error_ = 0;
    std::string failure_;
    socks_address bound_address_;
};

} // namespace framework

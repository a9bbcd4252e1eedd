/*
 * Carries out the client's side of a SOCKS5 handshake without doing any I/O itself. Each send sets
 * the message to go out, the stage that its answer belongs to and the size of that answer; feed
 * collects bytes until the size is reached and passes them to the handler of the stage. The path
 * is greeting, login if the proxy asks for it, request, reply header and reply address. It ends in
 * stage::ended, with error_ and failure_ set if something went wrong.
 */
#include "framework/proxy/socks_negotiation.h"

#include "plugin_support/base/assertion.h"

namespace framework {
namespace {

constexpr std::size_t short_reply_size = 2; // the version, and a method or the login's status
constexpr std::uint8_t success = 0;

} // namespace

socks_negotiation::socks_negotiation(plugin_support::proxy_info proxy, std::optional<socks_request> request)
    : proxy_(std::move(proxy)), request_(std::move(request)) {
    // Offers the login only if there is a user name.
    send(encode_greeting(!proxy_.user.empty()), stage::method, short_reply_size);
}

void socks_negotiation::feed(std::string_view bytes) {
    vorhelm_assert(!has_ended() && bytes.size() <= bytes_wanted());
    input_ += bytes;
    // A reply may come in pieces; nothing is examined before it is whole.
    if (input_.size() < expected_) return;
    // The login has a version number of its own, 1, while the other replies start with 5.
    if (input_byte(0) != (stage_ == stage::login ? socks_login_version : socks_version))
        return fail("unsupported socks ver no: " + std::to_string(input_byte(0)));
    switch (stage_) {
    case stage::method: return on_method_reply();
    case stage::login: return on_login_reply();
    case stage::reply_header: return on_reply_header();
    case stage::reply_address: return on_reply_address();
    case stage::ended: return;
    }
}

void socks_negotiation::send(std::string message, stage next, std::size_t reply_size) {
    output_ = std::move(message);
    stage_ = next;
    // The next reply starts from an empty buffer, so that input_byte counts from its first byte.
    input_.clear();
    expected_ = reply_size;
}

void socks_negotiation::on_method_reply() {
    const std::uint8_t method = input_byte(1);
    // The byte may be a value that the enumeration doesn't name; that falls through to the failure
    // below.
    switch (socks_method{method}) {
    case socks_method::no_login: return send_request();
    case socks_method::login: return send_login();
    case socks_method::none_acceptable: return fail("sock5: no acceptable method to login proxy server ");
    }
    fail("sock5: unsupport authenticate method: " + std::to_string(method));
}

void socks_negotiation::send_login() {
    // A proxy can choose the login although the greeting didn't offer it.
    if (proxy_.user.empty()) return fail("no set user name,can't login socks5 proxy server");
    if (proxy_.user.size() > socks_max_text) return fail("sock5 not support user name of length exceed 255");
    if (proxy_.password.size() > socks_max_text)
        return fail("sock5 not support passord of length exceed 255");
    send(encode_login(proxy_.user, proxy_.password), stage::login, short_reply_size);
}

void socks_negotiation::on_login_reply() {
    if (input_byte(1) != success) return fail("socks5 server user name and password authenticate not passed");
    send_request();
}

void socks_negotiation::send_request() {
    // Without a request the handshake ends here successfully, which is enough to test a proxy. A
    // host name that is too long is the one failure that passes an error of its own instead of
    // fail's default.
    if (!request_)
        stage_ = stage::ended;
    else if (const std::string& host = request_->target.host; host.size() > socks_max_text)
        fail("sock5: length of host name(" + host + ") exceed 255, sock5 not support this",
             layer_connection_ended);
    else
        send(encode_request(*request_), stage::reply_header, request_res_header);
}

void socks_negotiation::on_reply_header() {
    const std::uint8_t code = input_byte(1);
    const std::uint8_t reserved = input_byte(2);
    const std::uint8_t address_type = input_byte(3);
    // Checked before the address type, so a refusal is reported by its code whatever the rest of
    // the header holds.
    if (code != success) return fail(describe_reply_code(code));
    if (reserved != 0)
        return fail("sock5 :resv reserve byte should be 0, but is:" + std::to_string(reserved));
    const auto size = reply_size(input_);
    if (!size) return fail("sock5: unknow address type:" + std::to_string(address_type));
    stage_ = stage::reply_address;
    // input_ is not cleared, so the size includes the header: for an IPv4 address 10 bytes are
    // expected, of which 5 are already here.
    expected_ = *size;
}

void socks_negotiation::on_reply_address() {
    stage_ = stage::ended;
    // Nobody uses the address in the reply to CONNECT or in the second reply to BIND, so any kind will do.
    if (!request_ || request_->command == socks_command::connect) return;
    const auto bound = decode_bound_address(input_);
    // An IPv6 address ends the negotiation as a failure here, even though the proxy reported
    // success.
    if (!bound) return fail("Unknown address type.");
    bound_address_ = *bound;
    if (bound_address_.host == "0.0.0.0") bound_address_.host = proxy_.host;
}

void socks_negotiation::fail(std::string reason, layer_error error) {
    stage_ = stage::ended;
    error_ = error;
    failure_ = std::move(reason);
}

} // namespace framework

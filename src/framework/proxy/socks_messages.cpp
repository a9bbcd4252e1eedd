/*
 * Turns SOCKS requests and UDP relay datagrams into bytes and reads the replies back. The encoders
 * join fields with bytes_of and put a length byte before texts with with_length; the decoders pick
 * fields by offset with value_at. A reply is read in two parts: reply_size tells from the first
 * five bytes how long it is, and decode_bound_address needs all of it.
 */
#include "framework/proxy/socks_messages.h"

#include "plugin_support/base/assertion.h"
#include "plugin_support/machine/address_text.h"
#include "plugin_support/wire/byte_stream.h"

#include <cstring>

namespace framework {
namespace {

using plugin_support::network_order;

constexpr std::uint8_t reserved = 0;
constexpr std::uint8_t not_fragmented = 0;

// Replies and relay datagrams have their address at the same place.
constexpr std::size_t fragment_offset = 2;
constexpr std::size_t address_type_offset = 3;
constexpr std::size_t address_offset = 4;
constexpr std::size_t ipv4_size = 4;
constexpr std::size_t ipv6_size = 16;
constexpr std::size_t port_size = 2;

// Returns the bytes of the values as they lie in memory.
std::string bytes_of(auto... values) {
    // Values are appended one by one, so no padding gets between them. Nothing is swapped: ports
    // must already be in network order.
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
    return bytes;
}

template <class T>
T value_at(std::string_view bytes, std::size_t offset) {
    vorhelm_assert(offset + sizeof(T) <= bytes.size());
    T value;
    // A field may lie at an unaligned offset, so it is copied rather than read through a cast
    // pointer.
    std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

std::string with_length(std::string_view text) {
    // The length has to fit into one byte.
    vorhelm_assert(text.size() <= socks_max_text);
    return bytes_of(static_cast<std::uint8_t>(text.size())).append(text);
}

} // namespace

bool is_dotted_address(std::string_view host) {
    // Three dots, none at an end or next to another, leave exactly four groups that are not empty.
    return host.find_first_not_of("0123456789.") == host.npos && std::ranges::count(host, '.') == 3 &&
           !host.starts_with('.') && !host.ends_with('.') && host.find("..") == host.npos;
}

std::string encode_greeting(bool offer_login) {
    // The methods carry a count byte, the same form as a text: the greeting is 5, 1, 0 without a
    // login and 5, 2, 0, 2 with one.
    std::string methods = bytes_of(socks_method::no_login);
    if (offer_login) methods += bytes_of(socks_method::login);
    return bytes_of(socks_version) + with_length(methods);
}

std::string encode_login(std::string_view user, std::string_view password) {
    return bytes_of(socks_login_version) + with_length(user) + with_length(password);
}

std::string encode_request(const socks_request& request) {
    const auto& [host, port] = request.target;
    // A dotted address is sent as four bytes, anything else as a name that the proxy has to
    // resolve.
    const std::string address = is_dotted_address(host)
                                    ? bytes_of(socks_address_type::ipv4, plugin_support::string_to_ipv4(host))
                                    : bytes_of(socks_address_type::name) + with_length(host);
    return bytes_of(socks_version, request.command, reserved) + address + bytes_of(network_order(port));
}

std::optional<std::size_t> reply_size(std::string_view header) {
    switch (value_at<socks_address_type>(header, address_type_offset)) {
    // 4 + 4 + 2 = 10 bytes; with IPv6 it is 22.
    case socks_address_type::ipv4: return address_offset + ipv4_size + port_size;
    case socks_address_type::ipv6: return address_offset + ipv6_size + port_size;
    case socks_address_type::name:
        // The fifth byte is the length of the name: 11 characters make 5 + 11 + 2 = 18 bytes.
        return request_res_header + value_at<std::uint8_t>(header, address_offset) + port_size;
    }
    return std::nullopt;
}

std::optional<socks_address> decode_bound_address(std::string_view reply) {
    // The port is the last two bytes, whatever the kind of address before it.
    const std::uint16_t port = network_order(value_at<std::uint16_t>(reply, reply.size() - port_size));
    // With the port gone, a name is simply the rest after the length byte.
    reply.remove_suffix(port_size);
    switch (value_at<socks_address_type>(reply, address_type_offset)) {
    case socks_address_type::ipv4:
        return {{plugin_support::ip_to_string(value_at<std::uint32_t>(reply, address_offset)), port}};
    case socks_address_type::name: return {{std::string(reply.substr(request_res_header)), port}};
    default: return std::nullopt;
    }
}

std::string describe_reply_code(std::uint8_t code) {
    static constexpr const char* texts[] = {
        "sock5 server: general socks server failure", "sock5 server: connection not allowed by sock5 ruleset",
        "sock5 server : network unreachable",         "sock5 server :host unreachable",
        "sock5 server : connection refused",          "sock5 server : ttl expired",
        "sock5 server : command not supported",       "sock5 server : address type not supported",
    };
    // Code 1 is the first text and 8 the last; 0 and codes from 9 on get the general text.
    if (code >= 1 && code <= std::size(texts)) return texts[code - 1];
    return "sock5 : unknown resp code:" + std::to_string(code);
}

std::string encode_relay_datagram(const relay_datagram& datagram) {
    // Two reserved bytes, the fragment number, the address type, four bytes of address and two of
    // port make up relay_header_size.
    return bytes_of(reserved, reserved, not_fragmented, socks_address_type::ipv4, datagram.peer.address,
                    network_order(datagram.peer.port))
        .append(datagram.payload);
}

std::optional<relay_datagram> decode_relay_datagram(std::string_view bytes) {
    // The size is checked first, because value_at requires its field to lie within the bytes.
    // Exactly 10 bytes are a datagram with an empty payload.
    if (bytes.size() < relay_header_size ||
        value_at<std::uint8_t>(bytes, fragment_offset) != not_fragmented ||
        value_at<socks_address_type>(bytes, address_type_offset) != socks_address_type::ipv4)
        return std::nullopt;
    const platform::endpoint sender{
        value_at<std::uint32_t>(bytes, address_offset),
        network_order(value_at<std::uint16_t>(bytes, address_offset + ipv4_size))};
    return {{sender, bytes.substr(relay_header_size)}};
}

} // namespace framework

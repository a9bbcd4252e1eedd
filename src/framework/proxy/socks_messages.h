// The messages of SOCKS version 5 (RFC 1928) and of its login (RFC 1929), as far as a client needs them.
#pragma once

#include "platform/net/socket.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace framework {

inline constexpr std::uint8_t socks_version = 5;
inline constexpr std::uint8_t socks_login_version = 1;
inline constexpr std::size_t socks_max_text = 255; // host names, user names and passwords

enum class socks_method : std::uint8_t { no_login = 0, login = 2, none_acceptable = 0xFF };
enum class socks_command : std::uint8_t { connect = 1, bind = 2, udp_associate = 3 };
enum class socks_address_type : std::uint8_t { ipv4 = 1, name = 3, ipv6 = 4 };

struct socks_address {
    std::string host; // a name or a dotted address
    std::uint16_t port = 0;

    friend bool operator==(const socks_address&, const socks_address&) = default;
};

struct socks_request {
    socks_command command;
    socks_address target;
};

// Returns true for four groups of digits with dots between them, whatever their values.
bool is_dotted_address(std::string_view host);

// Return the bytes of a message. No text may be longer than socks_max_text.
std::string encode_greeting(bool offer_login);
std::string encode_login(std::string_view user, std::string_view password);
std::string encode_request(const socks_request& request);

// The start of a reply, which tells its size: version, code, a reserved byte, the address type and the first
// byte of the address.
inline constexpr std::size_t request_res_header = 5;

// Returns the size of the reply that starts with this header, or nothing for an unknown address type.
std::optional<std::size_t> reply_size(std::string_view header);

// Returns the bound address of a whole reply, or nothing if it is an IPv6 address.
std::optional<socks_address> decode_bound_address(std::string_view reply);

// Returns what a reply code other than 0 means.
std::string describe_reply_code(std::uint8_t code);

// A datagram on its way to or from the proxy's UDP relay.
struct relay_datagram {
    platform::endpoint peer; // its final destination, or its original sender
    std::string_view payload;
};

inline constexpr std::uint32_t relay_header_size = 10;

std::string encode_relay_datagram(const relay_datagram& datagram);

// Returns nothing for a truncated header, a fragment, or a sender that is not an IPv4 address. The payload
// refers to `bytes`.
std::optional<relay_datagram> decode_relay_datagram(std::string_view bytes);

} // namespace framework

// IPv4 addresses as text. Numeric addresses are in network byte order.
#pragma once

#include <cstdint>
#include <netinet/in.h>
#include <string>

namespace plugin_support {

std::string ip_to_string(std::uint32_t address);
std::string sockaddr_ip_to_string(const sockaddr_in& address);
std::string sockaddr_port_to_string(const sockaddr_in& address);
std::string sockaddr_to_string(const sockaddr_in& address); // "127.0.0.1 : 80"

// Parses an address. Returns all ones (INADDR_NONE) if the text is not one.
std::uint32_t string_to_ipv4(const std::string& text);

} // namespace plugin_support

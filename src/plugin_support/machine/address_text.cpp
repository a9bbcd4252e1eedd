#include "plugin_support/machine/address_text.h"

#include <arpa/inet.h>

namespace plugin_support {

std::string ip_to_string(std::uint32_t address) {
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, &address, text, sizeof text);
}

std::string sockaddr_ip_to_string(const sockaddr_in& address) {
    return ip_to_string(address.sin_addr.s_addr);
}

std::string sockaddr_port_to_string(const sockaddr_in& address) {
    return std::to_string(ntohs(address.sin_port));
}

std::string sockaddr_to_string(const sockaddr_in& address) {
    return sockaddr_ip_to_string(address) + " : " + sockaddr_port_to_string(address);
}

std::uint32_t string_to_ipv4(const std::string& text) {
    return inet_addr(text.c_str());
}

} // namespace plugin_support

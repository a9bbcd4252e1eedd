// What the machine knows about its networks.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

struct network_adapter {
    std::string name;                        // "enp3s0"
    std::string description;                 // holds "Virtual" when no hardware stands behind the adapter
    std::array<std::uint8_t, 6> address{};   // the one it was built with, whatever it shows to the network
    std::vector<std::string> ipv4_addresses; // dotted
    bool up = false;
    bool loopback = false;
    bool point_to_point = false;
};

// In the order of their names, so that the first one stays the first.
std::vector<network_adapter> network_adapters();

// The machine's own IPv4 addresses, without those that only it can reach.
std::vector<std::string> local_ipv4_addresses();

// The addresses of the name servers, in the order in which they are to be asked.
std::vector<std::string> dns_servers();

// The text of the file in which people name addresses: lines such as "10.0.0.5 alpha beta # a comment".
std::string hosts_file();

// For tests: other texts in place of those files, until the call is made with nothing.
void replace_resolv_conf(std::optional<std::string> text);
void replace_hosts_file(std::optional<std::string> text);

// The user's proxies as "http=host:port https=host:port ftp=host:port socks=host:port", only those that are
// set.
std::string system_proxy();

} // namespace platform

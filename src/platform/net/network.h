// The machine's network configuration.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

struct network_adapter {
    std::string name;                        // "enp3s0"
    std::string description;                 // contains "Virtual" if the adapter has no hardware
    std::array<std::uint8_t, 6> address{};   // the permanent MAC address, even if another is in use
    std::vector<std::string> ipv4_addresses; // dotted
    bool up = false;
    bool loopback = false;
    bool point_to_point = false;
};

// Returns the adapters sorted by name, so that the first one is stable.
std::vector<network_adapter> network_adapters();

// Returns true if the adapters can be listed and none is up. This takes no call for each of them.
bool are_all_adapters_down();

// Returns the machine's IPv4 addresses, except loopback addresses.
std::vector<std::string> local_ipv4_addresses();

// Returns the addresses of the name servers, in the order in which to query them.
std::vector<std::string> dns_servers();

// Returns the content of the hosts file: lines such as "10.0.0.5 alpha beta # a comment".
std::string hosts_file();

// Each overrides the content of a system file, for tests. nullopt restores the real file.
void replace_resolv_conf(std::optional<std::string> text);
void replace_hosts_file(std::optional<std::string> text);

// Returns the user's proxies as "http=host:port https=host:port ftp=host:port socks=host:port", omitting
// those that are not set.
std::string system_proxy();

} // namespace platform

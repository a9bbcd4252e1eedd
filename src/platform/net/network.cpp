#include "platform/net/network.h"

#include "platform/internal/descriptor.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <ifaddrs.h>
#include <linux/ethtool.h>
#include <linux/sockios.h>
#include <map>
#include <memory>
#include <mutex>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sstream>
#include <string_view>
#include <sys/ioctl.h>
#include <unistd.h>

namespace platform {
namespace {

using hardware_address = std::array<std::uint8_t, 6>;

// Returns the adapter's permanent MAC address, or `shown` if it has none. Wireless adapters often use a
// random one.
hardware_address permanent_address(const std::string& name, const hardware_address& shown) {
    alignas(ethtool_perm_addr) std::array<char, sizeof(ethtool_perm_addr) + sizeof(hardware_address)>
        buffer{};
    auto* const answer = reinterpret_cast<ethtool_perm_addr*>(buffer.data());
    answer->cmd = ETHTOOL_GPERMADDR;
    answer->size = sizeof(hardware_address);
    ifreq call{};
    name.copy(call.ifr_name, IFNAMSIZ - 1);
    call.ifr_data = buffer.data();
    const unique_descriptor any_socket(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (ioctl(any_socket.get(), SIOCETHTOOL, &call) != 0) return shown;
    hardware_address permanent;
    std::memcpy(permanent.data(), answer->data, permanent.size());
    return permanent != hardware_address{} ? permanent : shown;
}

std::string describe(const std::string& name) {
    const bool hardware = access(("/sys/class/net/" + name + "/device").c_str(), F_OK) == 0;
    return hardware ? name : "Virtual adapter " + name;
}

// A system file whose content tests can override.
class replaceable_file {
public:
    explicit replaceable_file(const char* path) : path_(path) {}

    std::string text() {
        const std::lock_guard guard(lock_);
        if (replacement_) return *replacement_;
        std::stringstream text;
        text << std::ifstream(path_).rdbuf();
        return std::move(text).str();
    }

    void replace(std::optional<std::string> text) {
        const std::lock_guard guard(lock_);
        replacement_ = std::move(text);
    }

private:
    const char* const path_;
    std::mutex lock_;
    std::optional<std::string> replacement_;
};

replaceable_file resolv_conf("/etc/resolv.conf");
replaceable_file hosts("/etc/hosts");

// Returns "host:port" of a proxy URL, or an empty string if it is unusable: proxy lists do not support IPv6.
std::string host_and_port(std::string_view url, const char* default_port) {
    if (const auto scheme = url.find("://"); scheme != url.npos) url.remove_prefix(scheme + 3);
    url = url.substr(0, url.find('/'));
    if (const auto user = url.rfind('@'); user != url.npos) url.remove_prefix(user + 1);
    const std::string host(url.substr(0, url.find(':')));
    const std::string port(host.size() < url.size() ? url.substr(host.size() + 1) : default_port);
    const auto plain = [](unsigned char c) { return std::isalnum(c) || c == '.' || c == '-' || c == '_'; };
    const auto digit = [](unsigned char c) { return std::isdigit(c); };
    if (host.empty() || port.empty() || !std::ranges::all_of(host, plain) ||
        !std::ranges::all_of(port, digit))
        return {};
    return host + ":" + port;
}

std::string environment(std::string name) {
    const char* value = std::getenv(name.c_str());
    if (!value) {
        std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::toupper(c); });
        value = std::getenv(name.c_str());
    }
    return value ? value : "";
}

// Returns the adapters by name, without what takes a call for each: their names, descriptions and permanent
// addresses.
std::map<std::string, network_adapter> read_adapters() {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) return {};
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);

    std::map<std::string, network_adapter> by_name;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        const std::string_view name = entry->ifa_name; // a second address may be labelled "eth0:1"
        network_adapter& adapter = by_name[std::string(name.substr(0, name.find(':')))];
        adapter.up = entry->ifa_flags & IFF_UP;
        adapter.loopback = entry->ifa_flags & IFF_LOOPBACK;
        adapter.point_to_point = entry->ifa_flags & IFF_POINTOPOINT;
        if (!entry->ifa_addr) continue;
        if (entry->ifa_addr->sa_family == AF_INET) {
            char text[INET_ADDRSTRLEN];
            inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr, text,
                      sizeof(text));
            adapter.ipv4_addresses.emplace_back(text);
        } else if (entry->ifa_addr->sa_family == AF_PACKET) {
            const auto* link = reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
            if (link->sll_halen == adapter.address.size())
                std::memcpy(adapter.address.data(), link->sll_addr, adapter.address.size());
        }
    }
    return by_name;
}

} // namespace

std::vector<network_adapter> network_adapters() {
    std::vector<network_adapter> adapters;
    for (auto& [name, adapter] : read_adapters()) {
        adapter.name = name;
        adapter.description = describe(name);
        adapter.address = permanent_address(name, adapter.address);
        adapters.push_back(std::move(adapter));
    }
    return adapters;
}

bool are_all_adapters_down() {
    const auto adapters = read_adapters();
    // Every system has at least one adapter, so an empty list means that it could not be read.
    return !adapters.empty() &&
           std::ranges::none_of(adapters, [](const auto& adapter) { return adapter.second.up; });
}

std::vector<std::string> local_ipv4_addresses() {
    std::vector<std::string> addresses;
    for (const auto& [name, adapter] : read_adapters())
        if (!adapter.loopback)
            addresses.insert(addresses.end(), adapter.ipv4_addresses.begin(), adapter.ipv4_addresses.end());
    return addresses;
}

std::vector<std::string> dns_servers() {
    std::vector<std::string> servers;
    std::istringstream lines(resolv_conf.text());
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string key, address;
        if (words >> key >> address && key == "nameserver") servers.push_back(address);
    }
    return servers;
}

std::string hosts_file() {
    return hosts.text();
}

void replace_resolv_conf(std::optional<std::string> text) {
    resolv_conf.replace(std::move(text));
}

void replace_hosts_file(std::optional<std::string> text) {
    hosts.replace(std::move(text));
}

std::string system_proxy() {
    std::map<std::string_view, std::string> proxies;
    const auto set = [&](std::string_view kind, const std::string& url) {
        const bool socks = url.starts_with("socks");
        const std::string address = host_and_port(url, socks ? "1080" : "80");
        if (!address.empty()) proxies.try_emplace(socks ? "socks" : kind, address);
    };
    constexpr std::string_view kinds[] = {"http", "https", "ftp"};
    for (const std::string_view kind : kinds) set(kind, environment(std::string(kind) + "_proxy"));
    for (const std::string_view kind : kinds) set(kind, environment("all_proxy"));

    std::string list;
    for (const std::string_view kind : {"http", "https", "ftp", "socks"})
        if (const auto found = proxies.find(kind); found != proxies.end())
            list.append(list.empty() ? "" : " ").append(kind).append("=").append(found->second);
    return list;
}

} // namespace platform

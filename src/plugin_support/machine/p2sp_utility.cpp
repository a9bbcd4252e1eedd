#include "plugin_support/machine/p2sp_utility.h"

#include "plugin_support/machine/address_text.h"

#include <algorithm>

namespace plugin_support {

bool is_private_ipv4(const std::string& address) {
    const std::uint32_t number = ntohl(string_to_ipv4(address)); // all ones if malformed
    return number >> 24 == 10 || number >> 20 == (172 << 4 | 1) || number >> 16 == (192 << 8 | 168);
}

bool is_link_local_text(std::string_view address) {
    return address.starts_with("169");
}

std::string get_local_ip(const std::vector<std::string>& addresses) {
    if (addresses.empty()) return "0.0.0.0";
    const auto found = std::ranges::find_if(addresses, [](const std::string& address) {
        return !is_private_ipv4(address) && address != "127.0.0.1" && !is_link_local_text(address);
    });
    return found != addresses.end() ? *found : addresses.back();
}

int get_link_kind(std::string_view link) {
    constexpr std::string_view schemes[] = {"peer://", "bt://", "emule://"};
    const auto found =
        std::ranges::find_if(schemes, [&](std::string_view scheme) { return link.starts_with(scheme); });
    return found == std::end(schemes) ? 0 : static_cast<int>(found - schemes) + 1;
}

bool is_scdn_kind(std::string_view link) {
    return link.find("scdn") != link.npos;
}

bool is_dcdn_kind(std::string_view link) {
    return link.find("dcdn") != link.npos;
}

bool is_relay_kind(std::string_view link) {
    return link.find("relay") != link.npos;
}

} // namespace plugin_support

// Addresses that peers can be given, and links to peers.
#pragma once

#include "platform/net/network.h"

#include <string>
#include <string_view>
#include <vector>

namespace plugin_support {

bool is_private_ipv4(const std::string& address); // 10.x, 172.16.x to 172.31.x, 192.168.x
bool is_link_local_text(std::string_view address);

// The machine's first address that others may reach, or its last one when there is none: "0.0.0.0" without
// any.
std::string get_local_ip(const std::vector<std::string>& addresses = platform::local_ipv4_addresses());

constexpr std::string_view unknown_peer_url() {
    return "peer://unknown";
}

// 1 for "peer://", 2 for "bt://", 3 for "emule://", all in lower case, and 0 for anything else.
int get_link_kind(std::string_view link);

} // namespace plugin_support

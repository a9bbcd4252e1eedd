// Classifying local addresses and peer links.
#pragma once

#include "platform/net/network.h"

#include <string>
#include <string_view>
#include <vector>

namespace plugin_support {

bool is_private_ipv4(const std::string& address); // 10.x, 172.16.x to 172.31.x, 192.168.x
bool is_link_local_text(std::string_view address);

// Returns the first public address, or the last address if none is public, or "0.0.0.0" if the list is empty.
std::string get_local_ip(const std::vector<std::string>& addresses = platform::local_ipv4_addresses());

constexpr std::string_view unknown_peer_url() {
    return "peer://unknown";
}

// Returns 1 for "peer://", 2 for "bt://", 3 for "emule://" (lower case only), and 0 for anything else.
int get_link_kind(std::string_view link);

// Each returns true if a peer's link names this kind of content delivery network, or a relay.
bool is_scdn_kind(std::string_view link);
bool is_dcdn_kind(std::string_view link);
bool is_relay_kind(std::string_view link);

} // namespace plugin_support

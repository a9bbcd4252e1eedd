#pragma once

#include "plugin_support/url/proxy_info.h"

#include <string_view>

namespace pindrel {

// The user's proxies, one for each kind of traffic.
struct system_proxy {
    plugin_support::proxy_info http, ftp, https, socks;

    // Parses a list such as "http=host:80 socks=host:1080". A lone "host:80" applies to all but SOCKS.
    static system_proxy parse(std::string_view list);
    static system_proxy read();
};

} // namespace pindrel

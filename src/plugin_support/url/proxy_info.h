#pragma once

#include <cstdint>
#include <string>

namespace plugin_support {

struct proxy_info {
    std::int32_t proxy_type = 0; // 1 SOCKS5, 2 HTTP
    std::string host;
    std::uint16_t port = 0;
    std::string user;
    std::string password;
};

} // namespace plugin_support

#pragma once

#include <cstdint>
#include <string>

namespace plugin_support {

// These numbers are passed through interfaces, so their values are fixed.
enum proxy_types : std::int32_t { NO_PROXY = 0, SOCKS5_PROXY = 1, HTTP_PROXY = 2, FTP_PROXY = 3 };

struct proxy_info {
    std::int32_t proxy_type = NO_PROXY;
    std::string host;
    std::uint16_t port = 0;
    std::string user;
    std::string password;
};

} // namespace plugin_support

#pragma once

#include <cstdint>
#include <string>

namespace plugin_support {

// Interfaces hand the types on by these numbers.
enum proxy_types : std::int32_t { NO_PROXY = 0, SOCKS5_PROXY = 1, HTTP_PROXY = 2, FTP_PROXY = 3 };

struct proxy_info {
    std::int32_t proxy_type = NO_PROXY;
    std::string host;
    std::uint16_t port = 0;
    std::string user;
    std::string password;
};

} // namespace plugin_support

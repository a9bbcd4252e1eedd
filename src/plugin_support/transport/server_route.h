#pragma once

#include "plugin_support/url/proxy_info.h"

namespace plugin_support {

struct server_address {
    std::string host;
    std::uint16_t port = 0;

    bool operator==(const server_address&) const = default;
    std::string to_string() const { return host + ':' + std::to_string(port); }
};

// Where a connection leads, and how. A proxy of any type but SOCKS5 and HTTP counts as none.
struct server_route {
    server_address server;
    proxy_info proxy;
    bool is_tls = false; // never through an HTTP proxy

    bool operator==(const server_route&) const = default;

    bool has_socks_proxy() const { return proxy.proxy_type == SOCKS5_PROXY; }
    bool has_http_proxy() const { return proxy.proxy_type == HTTP_PROXY; }
    bool has_proxy() const { return has_socks_proxy() || has_http_proxy(); }

    // Each returns a line of an HTTP request on this route, with its line end.
    std::string request_line(std::string_view method, std::string_view path) const;
    std::string connection_line() const;
    // Empty unless an HTTP proxy reads it: any other proxy would pass the password on to the server.
    std::string proxy_authorization_line() const;
};

} // namespace plugin_support

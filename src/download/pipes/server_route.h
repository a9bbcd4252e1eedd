#pragma once

#include "plugin_support/url/proxy_info.h"
#include "plugin_support/url/url_record.h"

#include <cstdint>
#include <string>

namespace ferrant {

enum class encryption {
    none,
    from_the_start,
    on_request, // the protocol begins without TLS
};

// Where a connection leads, and how. A proxy of any type but SOCKS5 and HTTP counts as none.
struct server_route {
    std::string host; // which the certificate must match
    std::uint16_t port = 0;
    encryption tls = encryption::none;
    plugin_support::proxy_info proxy;
    std::string address; // of the host, if a certain one is meant; dotted

    bool has_http_proxy() const { return proxy.proxy_type == plugin_support::HTTP_PROXY; }
    bool has_proxy() const { return has_http_proxy() || proxy.proxy_type == plugin_support::SOCKS5_PROXY; }
    // Returns true if the connection ends at an HTTP proxy, to which requests name the whole URL. What TLS
    // protects goes through a tunnel.
    bool ends_at_proxy() const { return has_http_proxy() && tls == encryption::none; }
};

// Returns true if the URL names a host and a port that a connection, and a line of a request, may have.
bool has_valid_server(const plugin_support::url_record& url);

} // namespace ferrant

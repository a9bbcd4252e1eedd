#include "plugin_support/transport/server_route.h"

#include "plugin_support/text/base64.h"

namespace plugin_support {

std::string server_route::request_line(std::string_view method, std::string_view path) const {
    const std::string origin = has_http_proxy() ? "http://" + server.to_string() : "";
    return std::string(method) + ' ' + origin + std::string(path) + " HTTP/1.1\r\n";
}

std::string server_route::connection_line() const {
    return has_http_proxy() ? "Proxy-Connection: Keep-Alive\r\n" : "Connection: Keep-Alive\r\n";
}

std::string server_route::proxy_authorization_line() const {
    if (!has_http_proxy() || proxy.user.empty()) return {};
    return "Proxy-Authorization: Basic " + base64_encode(proxy.user + ':' + proxy.password) + "\r\n";
}

} // namespace plugin_support

#include "sync_engine/session/web/http_header_wrapper.h"

namespace halvesta {

std::string http_header_wrapper::build_get(std::string_view path) const {
    return route_.request_line("GET", path) + common_lines() + route_.connection_line() +
           "User-Agent: Mozilla/4.0 (compatible; MSIE 6.0; Windows NT 5.1)\r\n\r\n";
}

std::string http_header_wrapper::build_post(std::string_view path, std::size_t body_length) const {
    return route_.request_line("POST", path) + "Accept: */* \r\n" + common_lines() +
           "Content-Type: application/octet-stream\r\n" + "Content-Length: " + std::to_string(body_length) +
           "\r\n" + route_.connection_line() + "\r\n";
}

std::string http_header_wrapper::common_lines() const {
    std::string lines = "Host: " + route_.server.to_string() + "\r\n" + route_.proxy_authorization_line();
    if (cookies_.empty()) return lines;
    lines += "Cookie: ";
    for (const std::string& cookie : cookies_) lines += cookie + ';';
    return lines + "\r\n";
}

} // namespace halvesta

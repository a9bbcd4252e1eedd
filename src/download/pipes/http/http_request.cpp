#include "download/pipes/http/http_request.h"

#include "download/pipes/ftp/ftp_target.h"
#include "download/pipes/server_route.h"
#include "plugin_support/text/base64.h"
#include "plugin_support/text/no_case.h"
#include "plugin_support/url/url_codec.h"

#include <algorithm>

namespace ferrant {
namespace {

using namespace plugin_support;

constexpr std::string_view default_user_agent = "Norvek";

// The head of a request, which remembers whether a value could have ended its line.
class request_head {
public:
    request_head(std::string_view method, std::string_view target) {
        text_.append(method).append(" ").append(target).append(" HTTP/1.1\r\n");
    }

    // Adds a field, unless its value is empty.
    void add(std::string_view name, std::string_view value) {
        if (value.empty()) return;
        if (std::ranges::any_of(value, [](unsigned char c) { return c < ' ' && c != '\t'; }))
            is_valid_ = false;
        text_.append(name).append(": ").append(value).append("\r\n");
    }
    void add_login(std::string_view name, const std::string& user, const std::string& password) {
        if (!user.empty() || !password.empty()) add(name, "Basic " + base64_encode(user + ':' + password));
    }

    bool is_valid() const { return is_valid_; }
    std::string text() const { return text_ + "\r\n"; }

private:
    std::string text_;
    bool is_valid_ = true;
};

// An HTTP proxy also fetches from FTP servers, with commands that the URL's texts must not break either.
bool can_request(const url_record& url, const proxy_info* proxy) {
    if (proxy && url.protocol() == protocol_ftp) return make_ftp_target(url).has_value();
    return (url.protocol() == protocol_http || url.protocol() == protocol_https) && has_valid_server(url);
}

bool is_same_server(const url_record& a, const url_record& b) {
    return a.protocol() == b.protocol() && equals_no_case(a.host, b.host) && a.port == b.port;
}

std::string range_value(range wanted, std::uint64_t file_size) {
    const bool reaches_end = wanted.end() == range::open || (file_size != 0 && wanted.end() >= file_size);
    return "bytes=" + std::to_string(wanted.pos()) + '-' +
           (reaches_end ? "" : std::to_string(wanted.end() - 1));
}

} // namespace

std::optional<std::string> make_range_request(const server_resource& resource, const url_record& url,
                                              range wanted, const proxy_info* proxy) {
    if (!can_request(url, proxy)) return std::nullopt;
    const std::string host =
        url.host + (url.port != url.default_port() ? ':' + std::to_string(url.port) : "");
    const request_options& options = resource.options;

    request_head head("GET", (proxy ? url.scheme + host : "") + url_encode_keep_escapes(url.path));
    head.add("Host", host);
    head.add("User-Agent", options.user_agent.empty() ? default_user_agent : options.user_agent);
    head.add("Accept", "*/*");
    head.add("Accept-Encoding", "identity");
    // Proxies are known to send the wrong part of a file from an FTP server.
    if (url.protocol() != protocol_ftp && options.has_range)
        head.add("Range", range_value(wanted, resource.size()));
    head.add("Referer", resource.referrer().to_string_no_user());
    head.add("If-Modified-Since", options.if_modified_since);
    head.add("x-flash-version", options.flash_version);
    if (is_same_server(url, resource.url())) {
        head.add("Cookie", options.cookie);
        head.add_login("Authorization", resource.url().user, resource.url().password);
    }
    if (proxy) head.add_login("Proxy-Authorization", proxy->user, proxy->password);
    return head.is_valid() ? std::optional(head.text()) : std::nullopt;
}

std::string make_tunnel_request(std::string_view host, std::uint16_t port, const proxy_info& proxy) {
    const std::string target = std::string(host) + ':' + std::to_string(port);
    request_head head("CONNECT", target);
    head.add("Host", target);
    head.add("User-Agent", default_user_agent);
    head.add_login("Proxy-Authorization", proxy.user, proxy.password);
    return head.text();
}

} // namespace ferrant

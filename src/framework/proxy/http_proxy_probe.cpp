/*
 * Builds the request that tests an HTTP proxy and judges the answer as it arrives. The caller
 * passes the whole answer so far to judge_probe_answer after a read, and reads on while that
 * returns nothing.
 */
#include "framework/proxy/http_proxy_probe.h"

#include "plugin_support/text/base64.h"

#include <sstream>

namespace framework {
namespace {

constexpr std::string_view authentication_required = "407";

// Returns the second word of the first line.
std::string status_code(std::string_view header) {
    // Without a line feed, find returns npos and the whole text is taken. "HTTP/1.1 407 Denied"
    // gives "407".
    std::istringstream line{std::string(header.substr(0, header.find('\n')))};
    std::string version, code;
    line >> version >> code;
    return code;
}

} // namespace

std::string make_probe_request(const plugin_support::proxy_info& proxy) {
    const std::string site = "www.norvek.example";
    const std::string url = "http://" + site + '/';
    std::string request;
    const auto add_line = [&](const std::string& line) { request += line + "\r\n"; };
    add_line("GET " + url + " HTTP/1.1");
    add_line("Accept: */*");
    add_line("User-Agent: Mozilla/5.0 (compatible; MSIE 6.0; Windows NT 5.0)");
    add_line("Host: " + site);
    add_line("Referer: " + url);
    if (!proxy.user.empty())
        add_line("Proxy-Authorization: Basic " +
                 plugin_support::base64_encode(proxy.user + ':' + proxy.password));
    add_line("Pragma: no-cache");
    add_line("Cache-Control: no-cache");
    add_line("Connection: close");
    // The bare line break ends the header.
    add_line("");
    return request;
}

std::optional<proxy_test_result> judge_probe_answer(std::string_view answer) {
    // The blank line must lie within the first 8192 bytes; an answer that reaches this size
    // without one fails the test.
    if (answer.substr(0, max_probe_header).find("\r\n\r\n") != answer.npos)
        return status_code(answer) == authentication_required ? proxy_refused : proxy_works;
    if (answer.size() >= max_probe_header) return proxy_test_failed;
    return std::nullopt;
}

} // namespace framework

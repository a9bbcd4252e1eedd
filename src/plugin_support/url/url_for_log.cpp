#include "plugin_support/url/url_for_log.h"

#include "plugin_support/text/no_case.h"

namespace plugin_support {
namespace {

void remove_user(std::string& url) {
    const std::size_t scheme_end = url.find("://");
    const std::size_t begin = scheme_end == url.npos ? 0 : scheme_end + 3;
    const std::string_view authority = std::string_view(url).substr(begin, url.find('/', begin) - begin);
    if (const std::size_t at = authority.rfind('@'); at != authority.npos) url.erase(begin, at + 1);
}

void remove_values(std::string& url, std::string_view key) {
    for (std::size_t at = 0;;) {
        const std::size_t found = find_no_case(std::string_view(url).substr(at), key);
        if (found == url.npos) return;
        at += found + key.size();
        url.erase(at, url.find('&', at) - at);
    }
}

} // namespace

std::string url_for_log(const url_record& url) {
    return url_for_log(url.to_string_no_user());
}

std::string url_for_log(std::string_view text) {
    std::string url(text);
    remove_user(url);
    remove_values(url, "sessionid=");
    remove_values(url, "sessionid%3D"); // in a URL that is the argument of another
    return url;
}

} // namespace plugin_support

#include "host/objects/system_proxy.h"

#include "platform/net/network.h"
#include "plugin_support/text/text_tools.h"

#include <algorithm>
#include <vector>

namespace pindrel {
namespace {

using plugin_support::proxy_info;
using enum plugin_support::proxy_types;

struct proxy_kind {
    std::string_view mark;
    std::int32_t type;
    proxy_info system_proxy::* proxy;
};
constexpr proxy_kind kinds[] = {
    {"ftp=", FTP_PROXY, &system_proxy::ftp},
    {"http=", HTTP_PROXY, &system_proxy::http},
    {"socks=", SOCKS5_PROXY, &system_proxy::socks},
    {"https=", HTTP_PROXY, &system_proxy::https},
    {"gopher=", NO_PROXY, nullptr}, // unused, but must not be taken for a lone proxy
};

} // namespace

system_proxy system_proxy::parse(std::string_view list) {
    system_proxy proxies;
    std::vector<std::string> items;
    plugin_support::split_string(list, ' ', items);
    for (const std::string_view item : items) {
        const auto kind = std::ranges::find_if(
            kinds, [&](const proxy_kind& each) { return item.find(each.mark) != item.npos; });
        if (kind == std::end(kinds)) {
            auto proxy = proxy_info::parse_address(item, HTTP_PROXY);
            if (!proxy) continue;
            proxy->proxy_type = HTTP_PROXY;
            proxies.http = proxies.ftp = proxies.https = *proxy;
            break;
        }
        const auto proxy =
            proxy_info::parse_address(item.substr(item.find(kind->mark) + kind->mark.size()), kind->type);
        if (proxy && kind->proxy) proxies.*kind->proxy = *proxy;
    }
    if (proxies.socks.proxy_type != NO_PROXY) proxies.socks.proxy_type = SOCKS5_PROXY; // whatever its scheme
    return proxies;
}

system_proxy system_proxy::read() {
    return parse(platform::system_proxy());
}

} // namespace pindrel

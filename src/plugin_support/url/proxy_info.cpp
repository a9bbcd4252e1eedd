#include "plugin_support/url/proxy_info.h"

#include "interfaces/frame/proxy_record.h"
#include "plugin_support/text/decimal.h"
#include "plugin_support/text/fixed_text_copy.h"

namespace plugin_support {

std::optional<proxy_info> proxy_info::parse_address(std::string_view text, std::int32_t type) {
    if (const std::size_t end = text.find("://"); end != text.npos) {
        const std::string_view scheme = text.substr(0, end);
        if (scheme != "http" && scheme != "ftp") return std::nullopt;
        type = scheme == "http" ? HTTP_PROXY : FTP_PROXY;
        text.remove_prefix(end + 3);
    }
    const std::size_t colon = text.find(':');
    if (colon == text.npos) return std::nullopt;
    proxy_info proxy;
    proxy.proxy_type = type;
    proxy.host = text.substr(0, colon);
    proxy.port = static_cast<std::uint16_t>(string_to_long(std::string(text.substr(colon + 1))));
    return proxy;
}

std::optional<proxy_info> proxy_info::from_record(const proxy_record& record) {
    proxy_info proxy{.proxy_type = record.type, .port = static_cast<std::uint16_t>(record.port)};
    if (!copy_text(record.host, proxy.host) || !copy_text(record.user, proxy.user) ||
        !copy_text(record.password, proxy.password))
        return std::nullopt;
    return proxy;
}

bool proxy_info::to_record(proxy_record& record) const {
    record.type = proxy_type;
    record.port = port;
    return copy_text(host, record.host) && copy_text(user, record.user) &&
           copy_text(password, record.password);
}

} // namespace plugin_support

#include "plugin_support/url/proxy_info.h"

#include "interfaces/proxy_record.h"
#include "plugin_support/text/fixed_text_copy.h"

namespace plugin_support {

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

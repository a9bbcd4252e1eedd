#include "plugin_support/url/proxy_choice.h"

#include "plugin_support/text/decimal.h"
#include "plugin_support/text/text_tools.h"

namespace plugin_support {

std::string proxy_choice::to_text() const {
    return std::to_string(proxy.proxy_type) + ';' + proxy.host + ';' + std::to_string(proxy.port) + ';' +
           proxy.user + ';' + proxy.password + ';' + std::to_string(use_system) + ';';
}

proxy_choice proxy_choice::from_text(std::string_view text) {
    enum { type, host, port, user, password, min_fields = password + 2 };
    std::vector<std::string> fields;
    split_string(text, ';', fields);
    if (fields.size() < min_fields) return {};
    proxy_choice read{{string_to_long(fields[type]), fields[host],
                       static_cast<std::uint16_t>(string_to_long(fields[port])), fields[user],
                       fields[password]},
                      string_to_long(fields.back())};
    for (std::size_t next = password + 1; next + 1 < fields.size(); ++next)
        read.proxy.password += ';' + fields[next];
    return read;
}

} // namespace plugin_support

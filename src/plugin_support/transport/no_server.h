#pragma once

#include "platform/text/text.h"

namespace plugin_support {

// The default hosts of the statistics, configuration and update servers. Each means that there is no server:
// the name is never resolved, connected to or given to a proxy, since a proxy, or a name server that answers
// every name, would then receive the reports. Requests to it fail like a refused connect.
inline constexpr std::string_view no_stat_server = "stat.norvek.example";
inline constexpr std::string_view no_config_server = "config.norvek.example";
inline constexpr std::string_view no_update_server = "update.norvek.example";

inline bool is_no_server(std::string_view host) {
    const auto is = [host](std::string_view name) { return platform::equal_ignoring_case(host, name); };
    return is(no_stat_server) || is(no_config_server) || is(no_update_server);
}

} // namespace plugin_support

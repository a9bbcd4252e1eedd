#pragma once

#include "plugin_support/host_access/stat_data.h"

namespace ferrant {

// Returns an entry of the list of user agents that the statistics data may have, else a common browser's.
inline std::string get_listed_user_agent(std::int32_t index) {
    return plugin_support::module_stat_data.get_string(
        "user_agent_array", std::to_string(index),
        "Mozilla/4.0 (compatible; MSIE 6.0; Windows NT 5.1; SV1; .NET CLR 1.1.4322; .NET CLR 2.0.50727)");
}

} // namespace ferrant

#include "download/dispatcher/wrappers/host_manager.h"

#include "download/dispatcher/dispatch_config.h"
#include "plugin_support/com/singleton.h"

#include <algorithm>

namespace wendle {

host_manager& host_manager::instance() {
    return plugin_support::singleton<host_manager>::instance();
}

std::int32_t host_manager::count(const std::string& host) const {
    const auto found = counts_.find(host);
    return found == counts_.end() ? 0 : found->second;
}

std::int32_t host_manager::remaining(const std::string& host) const {
    const std::int32_t limit = dispatch_config::instance().max_pipe_on_same_host;
    return limit - std::min(count(host), limit);
}

void host_manager::release(const std::string& host) {
    const auto found = counts_.find(host);
    if (found != counts_.end() && --found->second == 0) counts_.erase(found);
}

} // namespace wendle

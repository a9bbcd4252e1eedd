#include "download/tracker_agent/transport/agent_proxy.h"

namespace corvale {

void agent_proxy::set(const plugin_support::proxy_info& proxy) {
    const bool has_known_type =
        proxy.proxy_type >= plugin_support::NO_PROXY && proxy.proxy_type <= plugin_support::HTTP_PROXY;
    if (!has_known_type || !proxy.is_valid()) return;
    const std::lock_guard guard(lock_);
    proxy_ = proxy;
}

plugin_support::proxy_info agent_proxy::get() const {
    const std::lock_guard guard(lock_);
    return proxy_;
}

} // namespace corvale

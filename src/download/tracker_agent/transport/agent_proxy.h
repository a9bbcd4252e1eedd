#pragma once

#include "plugin_support/url/proxy_info.h"

#include <mutex>

namespace corvale {

// The proxy of all the agent's TCP connections. A new one holds from each sender's next command on.
// Thread-safe.
class agent_proxy {
public:
    // Does nothing unless it is no proxy, or a SOCKS5 or HTTP proxy with a host and a port.
    void set(const plugin_support::proxy_info& proxy);
    plugin_support::proxy_info get() const;

private:
    mutable std::mutex lock_;
    plugin_support::proxy_info proxy_;
};
inline agent_proxy module_proxy;

} // namespace corvale

#pragma once

#include "interfaces/com/unknown.h"
#include "plugin_support/com/lock.h"
#include "plugin_support/url/proxy_info.h"
#include "plugin_support/url/url_record.h"

#include <array>
#include <cstdint>

namespace ferrant {

// The limits of one class of sources.
struct class_limits {
    std::int32_t first;  // servers: connections in all; peers: retries
    std::int32_t second; // servers: connections to one source; peers: seconds between retries
    std::int32_t step_count;
};

// How a task connects: a proxy for each protocol, and limits for each class of sources. Any thread may call.
// An index outside its table throws std::logic_error.
class resource_setting {
public:
    // The limits of class 0 go to the dispatcher, those of class 2 to the peer modules.
    static constexpr int dispatcher_class = 0;
    static constexpr int peer_class = 2;

    // Reads the limits from the settings. Borrows the mutex of the record that it is a part of.
    explicit resource_setting(plugin_support::mutex& lock);

    // `protocol` is a url_protocol. Each starts without a proxy.
    plugin_support::proxy_info get(int protocol) const;
    void set(int protocol, plugin_support::proxy_info proxy);
    // Does the same for a client. Returns an error, and changes nothing, if an argument is not valid.
    HRESULT set_record(std::uint32_t protocol, const proxy_record* proxy);

    class_limits get_limits(int source_class) const;
    void set_limits(int source_class, std::int32_t first, std::int32_t second);

private:
    plugin_support::mutex& lock_;
    std::array<class_limits, peer_class + 1> limits_;
    std::array<plugin_support::proxy_info, plugin_support::protocol_other + 1> proxies_;
};

} // namespace ferrant

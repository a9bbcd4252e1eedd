#pragma once

#include "interfaces/com/unknown.h"
#include "plugin_support/com/lock.h"
#include "plugin_support/url/proxy_info.h"
#include "plugin_support/url/url_record.h"

#include <array>
#include <cstdint>

namespace ferrant {

// How often a source of one class is tried again.
struct retry_limits {
    std::int32_t count;
    std::int32_t wait_seconds; // between two tries
    std::int32_t step_count;   // of peers; only passed on
};

// How a task connects: a proxy for each protocol, and retries for each class of sources. Any thread may call.
// An index outside its table throws std::logic_error.
class resource_setting {
public:
    // The retries of class 0 go to the dispatcher, those of class 2 to the peer modules.
    static constexpr int dispatcher_class = 0;
    static constexpr int peer_class = 2;

    // Reads the retries from the settings. Borrows the mutex of the record that it is a part of.
    explicit resource_setting(plugin_support::mutex& lock);

    // `protocol` is a url_protocol. Each starts without a proxy.
    plugin_support::proxy_info get(int protocol) const;
    void set(int protocol, plugin_support::proxy_info proxy);
    // Does the same for a client. Returns an error, and changes nothing, if an argument is not valid.
    HRESULT set_record(std::uint32_t protocol, const proxy_record* proxy);

    retry_limits get_retries(int source_class) const;
    void set_retries(int source_class, std::int32_t count, std::int32_t wait_seconds);

private:
    plugin_support::mutex& lock_;
    std::array<retry_limits, peer_class + 1> retries_;
    std::array<plugin_support::proxy_info, plugin_support::protocol_other + 1> proxies_;
};

} // namespace ferrant

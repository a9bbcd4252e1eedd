#include "sync_engine/base/system_probes.h"

#include "platform/net/network.h"

#include <algorithm>

namespace halvesta {

bool no_network_listed() {
    const auto adapters = platform::network_adapters();
    // Every system has one at least: an empty list is one that could not be read.
    return !adapters.empty() && std::ranges::none_of(adapters, &platform::network_adapter::up);
}

} // namespace halvesta

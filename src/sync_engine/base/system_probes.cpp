#include "sync_engine/base/system_probes.h"

#include "platform/net/network.h"

#include <algorithm>

namespace halvesta {

bool no_network_listed() {
    const auto adapters = platform::network_adapters();
    // Every system has at least one adapter, so an empty list means that it could not be read.
    return !adapters.empty() && std::ranges::none_of(adapters, &platform::network_adapter::up);
}

} // namespace halvesta

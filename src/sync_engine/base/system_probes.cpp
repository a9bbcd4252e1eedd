/*
 * Passes the engine's network question on to the platform layer.
 */
#include "sync_engine/base/system_probes.h"

#include "platform/net/network.h"

namespace halvesta {

bool no_network_listed() {
    return platform::are_all_adapters_down();
}

} // namespace halvesta

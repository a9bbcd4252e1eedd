#include "client/machine/machine_id.h"

#include "plugin_support/machine/machine_address.h"
#include "plugin_support/text/hex.h"

namespace client {

std::string GetMachineId(const std::vector<platform::network_adapter>& adapters) {
    const auto address = plugin_support::find_machine_address(adapters);
    return address ? plugin_support::bytes_to_hex(address->data(), address->size()) : "";
}

std::string BuildMutexName(const std::string& machine_id) {
    const char* const any_machine = "F2144F49-1DC8-46c2-ABA5-2B860D22449B";
    return "QuickmereMutex{" + (machine_id.empty() ? any_machine : machine_id) + "}";
}

} // namespace client

// The id of this machine, and the name that marks the program's first instance.
#pragma once

#include "platform/net/network.h"

#include <string>
#include <vector>

namespace client {

// Returns the address of the first physical network adapter as 12 digits, or an empty text if there is none.
std::string
GetMachineId(const std::vector<platform::network_adapter>& adapters = platform::network_adapters());

// Returns the name that a running instance claims. It changes with the machine's adapters.
std::string BuildMutexName(const std::string& machine_id = GetMachineId());

} // namespace client

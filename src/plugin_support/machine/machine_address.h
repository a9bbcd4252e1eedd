// The hardware address that identifies this machine.
#pragma once

#include "platform/net/network.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace plugin_support {

using hardware_address = std::array<std::uint8_t, 6>;

// Returns true if the address does not identify the machine. A pattern is 12 hexadecimal digits, with "N" as
// a wildcard; if any are given, they replace the built-in list.
bool is_rejected_address(const hardware_address& bytes, std::span<const std::string> patterns = {});

// Returns the address of the first physical adapter that is not rejected.
std::optional<hardware_address> find_machine_address(std::span<const platform::network_adapter> adapters,
                                                     std::span<const std::string> patterns = {});

} // namespace plugin_support

// The parts of a peer id. Servers parse ids, so their format is fixed.
#pragma once

#include "plugin_support/machine/machine_address.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace sibbet {

using address = plugin_support::hardware_address;

// Returns the address that identifies the machine, with its bytes reversed.
std::optional<address> adapter_address(std::span<const platform::network_adapter> adapters,
                                       std::span<const std::string> patterns);

address serial_address(std::uint32_t volume_serial);

// Returns three base-36 digits, least significant first. 46655 wraps to "000".
std::string base36(std::uint32_t value);

// Returns the product's character, chosen by its highest flag.
char product_char(std::uint32_t flags);

// Returns the 16-character id; all zeros if a part has the wrong length.
std::string assemble_peer_id(const address& bytes, const std::string& install_id, std::uint32_t flags);

} // namespace sibbet

// The parts of a peer id. Servers take ids apart again, so their form is fixed.
#pragma once

#include "platform/net/network.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace sibbet {

using address = std::array<std::uint8_t, 6>;

// Whether an address says nothing about the machine. Patterns are 12 hexadecimal digits, with "N" for any;
// when there are some, they alone count.
bool is_rejected_address(const address& bytes, std::span<const std::string> patterns);

// The address of the first adapter that hardware stands behind, last byte first.
std::optional<address> adapter_address(std::span<const platform::network_adapter> adapters,
                                       std::span<const std::string> patterns);

address serial_address(std::uint32_t volume_serial);

// Three digits, the lowest first. 46655 is "000" again.
std::string base36(std::uint32_t value);

// The character of a product, which its highest flag decides.
char product_char(std::uint32_t flags);

// Sixteen characters; all zeros when a part has the wrong length.
std::string assemble_peer_id(const address& bytes, const std::string& install_id, std::uint32_t flags);

} // namespace sibbet

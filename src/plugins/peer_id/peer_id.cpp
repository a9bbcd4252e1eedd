#include "plugins/peer_id/peer_id.h"

#include "plugin_support/text/hex.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace sibbet {

std::optional<address> adapter_address(std::span<const platform::network_adapter> adapters,
                                       std::span<const std::string> patterns) {
    auto found = plugin_support::find_machine_address(adapters, patterns);
    if (found) std::ranges::reverse(*found);
    return found;
}

address serial_address(std::uint32_t volume_serial) {
    const auto byte = [&](int index) { return static_cast<std::uint8_t>(volume_serial >> 8 * index); };
    return {byte(0), byte(1), byte(2), byte(3), 0x20, 0x40};
}

std::string base36(std::uint32_t value) {
    constexpr std::string_view digits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    value %= 36 * 36 * 36 - 1;
    return {digits[value % 36], digits[value / 36 % 36], digits[value / 36 / 36]};
}

char product_char(std::uint32_t flags) {
    constexpr std::string_view by_highest_bit = "12345689ABCDEFGHIJKLMNOPQRSTUVWXY";
    return by_highest_bit[std::bit_width(flags)];
}

std::string assemble_peer_id(const address& bytes, const std::string& install_id, std::uint32_t flags) {
    constexpr std::size_t length = 16;
    const std::string id =
        plugin_support::bytes_to_hex(bytes.data(), bytes.size()) + install_id + product_char(flags);
    return id.size() == length ? id : std::string(length, '0');
}

} // namespace sibbet

#include "plugins/peer_id/peer_id.h"

#include "plugin_support/text/hex.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace sibbet {
namespace {

// Addresses that many machines share: those of virtual and dial-up adapters, and unset ones.
constexpr std::string_view shared_addresses[] = {
    "44455354NNNN", "FFFFFFFFFFFF", "000000000000", "005056C0NNNN",
    "00E006095566", "02004C4F4F50", "0250F23D0001", "0600AF090C00",
};

bool matches(std::string_view digits, std::string_view pattern) {
    return std::ranges::equal(digits, pattern,
                              [](char digit, char expected) { return expected == 'N' || digit == expected; });
}

// The second mark is misspelt on purpose: matching other adapters would change the ids of existing
// installations.
bool is_virtual(const platform::network_adapter& adapter) {
    constexpr std::string_view marks[] = {"PPP", "VMare", "Virtual", "SLIP", "P.P.P"};
    return adapter.loopback || std::ranges::any_of(marks, [&](std::string_view mark) {
               return adapter.description.find(mark) != std::string::npos;
           });
}

} // namespace

bool is_rejected_address(const address& bytes, std::span<const std::string> patterns) {
    const std::string digits = plugin_support::bytes_to_hex(bytes.data(), bytes.size());
    const auto matches_digits = [&](std::string_view pattern) { return matches(digits, pattern); };
    return patterns.empty() ? std::ranges::any_of(shared_addresses, matches_digits)
                            : std::ranges::any_of(patterns, matches_digits);
}

std::optional<address> adapter_address(std::span<const platform::network_adapter> adapters,
                                       std::span<const std::string> patterns) {
    const auto usable = std::ranges::find_if(adapters, [&](const platform::network_adapter& adapter) {
        return !is_virtual(adapter) && !is_rejected_address(adapter.address, patterns);
    });
    if (usable == adapters.end()) return std::nullopt;
    address reversed = usable->address;
    std::ranges::reverse(reversed);
    return reversed;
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

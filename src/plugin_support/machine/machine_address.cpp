#include "plugin_support/machine/machine_address.h"

#include "plugin_support/text/hex.h"

#include <algorithm>
#include <string_view>

namespace plugin_support {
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

bool is_rejected_address(const hardware_address& bytes, std::span<const std::string> patterns) {
    const std::string digits = bytes_to_hex(bytes.data(), bytes.size());
    const auto matches_digits = [&](std::string_view pattern) { return matches(digits, pattern); };
    return patterns.empty() ? std::ranges::any_of(shared_addresses, matches_digits)
                            : std::ranges::any_of(patterns, matches_digits);
}

std::optional<hardware_address> find_machine_address(std::span<const platform::network_adapter> adapters,
                                                     std::span<const std::string> patterns) {
    const auto usable = std::ranges::find_if(adapters, [&](const platform::network_adapter& adapter) {
        return !is_virtual(adapter) && !is_rejected_address(adapter.address, patterns);
    });
    return usable == adapters.end() ? std::nullopt : std::optional(usable->address);
}

} // namespace plugin_support

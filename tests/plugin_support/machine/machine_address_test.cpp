#include "plugin_support/machine/machine_address.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

using platform::network_adapter;

network_adapter adapter(const hardware_address& bytes, const char* description = "Ethernet") {
    network_adapter made;
    made.address = bytes;
    made.description = description;
    return made;
}

TEST(machine_address, takes_the_first_address_that_is_the_machines_own) {
    const hardware_address first{0x00, 0x11, 0x22, 0x33, 0x44, 0x55}, second{0x02, 0, 0, 0, 0, 1};
    network_adapter loopback = adapter(second);
    loopback.loopback = true;
    const network_adapter adapters[] = {
        loopback,
        adapter({}),
        adapter(second, "VMware Virtual Ethernet Adapter"),
        adapter({0x00, 0x50, 0x56, 0xC0, 1, 2}),
        adapter(first),
        adapter(second),
    };
    EXPECT_EQ(find_machine_address(adapters), first);
    EXPECT_EQ(find_machine_address({adapters, 4}), std::nullopt);
    const std::string patterns[] = {"00NNNNNNNNNN"};
    EXPECT_EQ(find_machine_address(adapters, patterns), second);
}

TEST(machine_address, rejects_by_patterns_alone_when_there_are_some) {
    const std::string patterns[] = {"00NNNNNNNNNN", "1234567890AN"};
    const hardware_address broadcast{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    EXPECT_TRUE(is_rejected_address(broadcast));
    EXPECT_FALSE(is_rejected_address(broadcast, patterns));
    EXPECT_TRUE(is_rejected_address({0x12, 0x34, 0x56, 0x78, 0x90, 0xAB}, patterns));
    EXPECT_FALSE(is_rejected_address({0x12, 0x34, 0x56, 0x78, 0x90, 0xBB}, patterns));
}

} // namespace
} // namespace plugin_support

#include "plugin_support/machine/p2sp_utility.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(p2sp_utility, knows_private_addresses) {
    for (const char* address : {"10.0.0.1", "172.16.0.1", "172.31.255.255", "192.168.1.5"})
        EXPECT_TRUE(is_private_ipv4(address)) << address;
    for (const char* address : {"11.0.0.1", "172.15.0.1", "172.32.0.1", "192.169.1.5", "8.8.8.8", "host", ""})
        EXPECT_FALSE(is_private_ipv4(address)) << address;
}

TEST(p2sp_utility, prefers_a_public_address) {
    EXPECT_EQ(get_local_ip({"127.0.0.1", "10.0.0.2", "169.254.1.1", "8.8.8.8", "9.9.9.9"}), "8.8.8.8");
    EXPECT_EQ(get_local_ip({"192.168.1.5", "10.0.0.2"}), "10.0.0.2");
    EXPECT_EQ(get_local_ip({}), "0.0.0.0");
}

TEST(p2sp_utility, classifies_links) {
    EXPECT_EQ(get_link_kind(unknown_peer_url()), 1);
    EXPECT_EQ(get_link_kind("bt://a"), 2);
    EXPECT_EQ(get_link_kind("emule://a"), 3);
    EXPECT_EQ(get_link_kind("PEER://a"), 0);
    EXPECT_EQ(get_link_kind("http://peer://"), 0);
}

} // namespace
} // namespace plugin_support

#include "plugin_support/machine/address_text.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(address_text, writes_and_reads) {
    sockaddr_in address{};
    address.sin_addr.s_addr = string_to_ipv4("10.1.2.255");
    address.sin_port = htons(8080);
    EXPECT_EQ(sockaddr_to_string(address), "10.1.2.255 : 8080");
    EXPECT_EQ(ip_to_string(htonl(0x7F000001)), "127.0.0.1");
    EXPECT_EQ(string_to_ipv4("10.1.2.256"), INADDR_NONE);
}

} // namespace
} // namespace plugin_support

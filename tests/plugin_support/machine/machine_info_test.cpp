#include "plugin_support/machine/machine_info.h"

#include "plugin_support/files/file_version.h"
#include "plugin_support/files/paths.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(machine_info, numbers_the_versions_of_systems) {
    const struct {
        std::uint32_t major, minor, platform_id;
        bool workstation;
        std::int32_t version_class;
    } cases[] = {
        {3, 51, 2, true, -1}, {4, 0, 1, true, 0},  {4, 0, 2, true, 3}, {4, 10, 1, true, 1},
        {4, 90, 1, true, 2},  {4, 1, 1, true, -1}, {5, 0, 2, true, 4}, {5, 1, 2, true, 5},
        {5, 2, 2, false, 6},  {6, 0, 2, true, 7},  {6, 3, 2, true, 8}, {6, 1, 2, false, 9},
        {10, 0, 2, true, 10},
    };
    for (const auto& c : cases) {
        os_version_info info;
        EXPECT_TRUE(get_os_version(info, {.major = c.major,
                                          .minor = c.minor,
                                          .platform_id = c.platform_id,
                                          .workstation = c.workstation}));
        EXPECT_EQ(info.version_class, c.version_class) << c.major << '.' << c.minor;
    }
    os_version_info here;
    EXPECT_TRUE(get_os_version(here));
    EXPECT_EQ(here.version_class, 8);
    EXPECT_EQ(here.service_pack, "Service Pack 1");
    EXPECT_EQ(here.detail, "M6m1B7601P2");
}

TEST(machine_info, reports_how_the_machine_is_connected) {
    const platform::network_adapter loopback{.ipv4_addresses = {"127.0.0.1"}, .loopback = true};
    const platform::network_adapter network{.ipv4_addresses = {"10.0.0.2"}};
    const platform::network_adapter link{.ipv4_addresses = {"10.0.0.3"}, .point_to_point = true};
    const platform::network_adapter unused;
    EXPECT_EQ(get_network_connection_type({}), -1);
    EXPECT_EQ(get_network_connection_type({loopback, unused}), -1);
    EXPECT_EQ(get_network_connection_type({loopback, network}), 0);
    EXPECT_EQ(get_network_connection_type({loopback, link, network}), 1);
    EXPECT_EQ(get_network_connection_type({loopback, link}), 2);
}

TEST(machine_info, describes_machine_and_user) {
    EXPECT_EQ(get_system_language_name(2052), "CHN_PRC");
    EXPECT_EQ(get_system_language_name(1033), "EN_US");
    EXPECT_EQ(get_system_language_name(1028), "LANG404");

    memory_info memory;
    EXPECT_TRUE(get_memory_info(memory));
    EXPECT_EQ(std::stoull(memory.text.substr(2)) >> 20, memory.total_mb);
    EXPECT_GT(memory.total_mb, 0);
    EXPECT_EQ(get_host_module_version(), file_version_string(get_exe_path()));
}

} // namespace
} // namespace plugin_support

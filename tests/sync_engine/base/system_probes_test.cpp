#include "sync_engine/base/system_probes.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <thread>

namespace halvesta {
namespace {

TEST(system_probes, distinguish_versions) {
    const auto version = [](std::uint32_t major, std::uint32_t minor, bool workstation = true) {
        platform::system_version of = platform::this_system;
        of.major = major;
        of.minor = minor;
        of.workstation = workstation;
        return windows_version_class(of);
    };
    EXPECT_EQ(version(4, 9), windows_older);
    EXPECT_EQ(version(5, 0), windows_2000);
    EXPECT_EQ(version(5, 1), windows_xp);
    EXPECT_EQ(version(5, 3), windows_server_2003);
    EXPECT_EQ(version(6, 0), windows_vista);
    EXPECT_EQ(version(6, 1, false), windows_server_2008);
    EXPECT_EQ(version(10, 0, false), windows_7_or_later);
    EXPECT_EQ(windows_version_class(), windows_7_or_later);
}

TEST(system_probes, report_no_network_only_when_no_adapter_is_up) {
    EXPECT_FALSE(no_network_listed());
    bool alone = false, missing = false;
    std::thread([&] {
        alone = unshare(CLONE_NEWNET) == 0; // for this thread; its only adapter is down
        missing = no_network_listed();
    }).join();
    if (!alone) GTEST_SKIP() << "a network of one's own is not allowed here";
    EXPECT_TRUE(missing);
}

} // namespace
} // namespace halvesta

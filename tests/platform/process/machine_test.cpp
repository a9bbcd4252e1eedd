#include "platform/process/machine.h"

#include "platform/net/network.h"
#include "support/environment.h"

#include <algorithm>
#include <cstdlib>
#include <gmock/gmock.h>
#include <map>

namespace {

using namespace platform;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::StartsWith;

TEST(machine, knows_the_user_s_language) {
    const struct {
        std::map<std::string, std::string> set;
        int id;
    } cases[] = {
        {{}, 1033},
        {{{"LANG", "C.UTF-8"}}, 1033},
        {{{"LANG", "zh_CN.UTF-8"}}, 2052},
        {{{"LANG", "zh_TW"}}, 1028},
        {{{"LANG", "de_LI.UTF-8"}}, 1031}, // a country without a row of its own
        {{{"LANG", "de"}}, 1031},
        {{{"LANG", "den_US"}}, 1033},
        {{{"LANG", "de_DE.UTF-8"}, {"LC_ALL", ""}, {"LC_MESSAGES", "fr_CH.UTF-8"}}, 4108},
    };
    for (const auto& [set, id] : cases) {
        const environment language({"LC_ALL", "LC_MESSAGES", "LANG"}, set);
        EXPECT_EQ(language_id(), id) << testing::PrintToString(set);
    }
}

TEST(machine, lists_the_user_s_proxies) {
    const struct {
        std::map<std::string, std::string> set;
        const char* list;
    } cases[] = {
        {{}, ""},
        {{{"http_proxy", "http://me:secret@10.0.0.1:3128/"}}, "http=10.0.0.1:3128"},
        {{{"FTP_PROXY", "proxy.example:21"}, {"https_proxy", "proxy.example"}},
         "https=proxy.example:80 ftp=proxy.example:21"},
        {{{"all_proxy", "socks5h://127.0.0.1"}, {"http_proxy", "10.0.0.1:80"}},
         "http=10.0.0.1:80 socks=127.0.0.1:1080"},
        {{{"ALL_PROXY", "10.0.0.1:80"}, {"ftp_proxy", "10.0.0.2:80"}},
         "http=10.0.0.1:80 https=10.0.0.1:80 ftp=10.0.0.2:80"},
        {{{"http_proxy", "http://[::1]:3128"}, {"https_proxy", "a b:1"}, {"ftp_proxy", "a:1=2"}}, ""},
    };
    for (const auto& [set, list] : cases) {
        const environment proxies({"http_proxy", "https_proxy", "ftp_proxy", "all_proxy", "HTTP_PROXY",
                                   "HTTPS_PROXY", "FTP_PROXY", "ALL_PROXY"},
                                  set);
        EXPECT_EQ(system_proxy(), list) << testing::PrintToString(set);
    }
}

TEST(machine, asks_name_servers_in_the_order_of_their_lines) {
    replace_resolv_conf("# nameserver 10.0.0.9\nsearch example\nnameserver 10.0.0.2\nnameserver\n"
                        "nameserver\t10.0.0.1 # here\n options rotate\n");
    EXPECT_THAT(dns_servers(), ElementsAre("10.0.0.2", "10.0.0.1"));
    replace_resolv_conf(std::nullopt);
}

TEST(machine, distinguishes_hardware_adapters_from_loopback) {
    const auto adapters = network_adapters();
    const auto loop = std::ranges::find(adapters, "lo", &network_adapter::name);
    ASSERT_NE(loop, adapters.end());
    EXPECT_TRUE(loop->up && loop->loopback);
    EXPECT_THAT(loop->description, HasSubstr("Virtual"));
    EXPECT_THAT(loop->ipv4_addresses, Contains("127.0.0.1"));
    EXPECT_THAT(local_ipv4_addresses(), Each(testing::Not(StartsWith("127."))));
}

TEST(machine, measures_memory_in_bytes) {
    EXPECT_GT(physical_memory(), std::uint64_t{1} << 28);
    EXPECT_LT(physical_memory(), std::uint64_t{1} << 48);
}

} // namespace

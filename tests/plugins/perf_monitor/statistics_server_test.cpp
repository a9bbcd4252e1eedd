// The monitor with the real statistics service and a statistics server.
#include "interfaces/host/download_lib.h"
#include "interfaces/host/setting.h"
#include "peers/service_peers.h"
#include "platform/process/module.h"
#include "plugin_support/com/module.h"
#include "plugin_support/com/string_ex.h"
#include "support/fast_clock.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

namespace dorrin {
namespace {

using plugin_support::STRING_EX;

constexpr const char* plugins = "Sibbet.dll;{B86C153E-836B-489B-A333-930A7F22A1D4};"
                                "Corvale.dll;{E3732DC9-1F77-44DC-A332-A686A8745F9E};"
                                "stat.dll;{75CB3146-82EE-4C06-95DD-01B09FF38266};"
                                "Dorrin.dll;{8A1E8319-C1D0-4E32-8487-9EFE7AF61F7A}";

std::int64_t read_number(const char* file, const std::string& name) {
    std::ifstream list(file);
    std::string word;
    while (list >> word && word != name + ':') {
    }
    std::int64_t number = -1;
    list >> number;
    return number;
}

// Returns the sum of a value over all samples.
std::int64_t total(const nlohmann::json& samples, const char* value) {
    std::int64_t sum = 0;
    for (const nlohmann::json& sample : samples)
        if (sample.is_object()) sum += sample.value(value, std::int64_t{0});
    return sum;
}

TEST(monitor, samples_the_process_when_the_statistics_server_asks_for_it) {
    const fast_clock clock(10);
    service_peers peers;
    peers.set({{"server", "statistics"},
               {"times", 1},
               {"result_data", {{"stat_strategy", 0}, {"stat_unit", 1}, {"stat_time", 4}}}});
    const plugin_support::module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    {
        com_ptr<ISetting> settings;
        host->QueryObject(ISetting::iid, settings.out_void());
        store_settings(*settings, peers.client_settings());
    }
    const std::vector<char> block(100 << 20, 'x');
    const std::int64_t written_before = read_number("/proc/self/io", "wchar");
    ASSERT_EQ(host->Init(STRING_EX(plugins)), S_OK);
    const nlohmann::json first = peers.wait_for_request("statistics");
    EXPECT_EQ(first["module_name"], "zupfmc");
    EXPECT_EQ(first["stat_data"], (nlohmann::json{{"name", "pfmc_stat"}}));

    const int nothing = open("/dev/null", O_WRONLY | O_CLOEXEC);
    while (peers.requests("statistics").size() < 2) EXPECT_EQ(write(nothing, block.data(), 1000), 1000);
    close(nothing);
    const nlohmann::json report = peers.wait_for_request("statistics", 2)["stat_data"];
    const nlohmann::json& samples = report["cpu_list"];
    EXPECT_EQ(samples["count"], 3);
    EXPECT_GE(total(samples, "cpu_unit_time"), 3000);

    constexpr double mebibyte = 1 << 20;
    const nlohmann::json& last = samples["2"];
    EXPECT_NEAR(last["memory_size"], read_number("/proc/self/status", "VmRSS") * 1024, 20 * mebibyte);
    EXPECT_NEAR(last["virtual_size"], read_number("/proc/self/status", "RssAnon") * 1024, 20 * mebibyte);
    const std::int64_t written = read_number("/proc/self/io", "wchar") - written_before;
    EXPECT_GT(total(samples, "write_bytes"), 0);
    EXPECT_LE(total(samples, "write_bytes"), written);
    EXPECT_GT(total(samples, "cpu_user_time") + total(samples, "cpu_kernel_time"), 0);

    const nlohmann::json& modules = report["dll_list"];
    EXPECT_EQ(modules["0"], platform::program_path());
    EXPECT_THAT(modules, testing::Contains(platform::library_path("Dorrin.dll")));
    EXPECT_EQ(host->Uninit(), S_OK);
}

} // namespace
} // namespace dorrin

#include "interfaces/dispatcher/download_dispatcher.h"
#include "interfaces/servers/p2p_statistic.h"
#include "plugins/perf_monitor/monitored_host.h"

#include <fcntl.h>
#include <unistd.h>

namespace dorrin {
namespace {

// The periods are so long that the time which a test itself takes does not matter.
constexpr std::uint64_t minute = 60, day = 86'400;

// A dispatcher that has received so many bytes.
struct counting_dispatcher final : platform::com_object<IDownloadDispatcher, IStatObject> {
    HRESULT CreateTaskDispatcher(IErrorCorrect*, IPriorityRangesGetter*, IUndownloadRangesGetter*,
                                 ITaskInfoForDispatcher*, IDispatcherBridge**) override {
        return E_NOTIMPL;
    }
    HRESULT GetName(IStringSetter*) override { return E_NOTIMPL; }
    HRESULT GetData(IZuData** record) override {
        zu_data data;
        data.set_value("total_download_bytes", received);
        *record = com_ptr<IZuData>(data.get()).detach();
        return S_OK;
    }
    HRESULT OnReportResult(guid, std::int32_t, IZuData*) override { return E_NOTIMPL; }

    std::int64_t received = 0;
};

struct recording_io_list final : platform::com_object<io_list_service> {
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT Reserved4() override { return E_NOTIMPL; }
    HRESULT Reserved5() override { return E_NOTIMPL; }
    HRESULT Reserved6() override { return E_NOTIMPL; }
    HRESULT Reserved7() override { return E_NOTIMPL; }
    HRESULT GetList(IZuData** record) override {
        calls += "get ";
        zu_data data;
        data.set_string("file", "a.txt");
        *record = com_ptr<IZuData>(data.get()).detach();
        return S_OK;
    }
    HRESULT StartList() override { return calls += "start ", S_OK; }
    HRESULT StopList() override { return calls += "stop ", S_OK; }

    std::string calls;
};

TEST(monitor, reports_what_the_process_used_in_a_window) {
    monitored_host monitored(with_tracker_agent);
    ASSERT_EQ(monitored.reports().size(), 1);
    EXPECT_EQ(monitored.reports()[0].encode(), "d4:name9:pfmc_state");
    std::string module;
    plugin_support::CStringSetter setter(&module);
    monitored.statistics->source->GetName(&setter);
    EXPECT_EQ(module, "zupfmc");

    const auto dispatcher = platform::make_object<counting_dispatcher>();
    const auto io_list = platform::make_object<recording_io_list>();
    dispatcher->received = 5'000'000'000;
    monitored.host->RegisterObject(IDownloadDispatcher::iid,
                                   static_cast<IDownloadDispatcher*>(dispatcher.get()));
    monitored.host->RegisterObject(io_list_service::iid, io_list.get());
    monitored.reply({{"stat_strategy", 0}, {"stat_unit", 600}, {"stat_time", 2400}});
    monitored.pass(600);
    dispatcher->received += 700;
    monitored.on_frame([&] {
        com_ptr<IP2pStatistic> peers;
        ASSERT_EQ(monitored.host->QueryObject(IP2pStatistic::iid, peers.out_void()), S_OK);
        peers->OnUpload(0, 0, 900);
    });
    const int nothing = open("/dev/null", O_WRONLY | O_CLOEXEC);
    const std::string block(1 << 20, ' ');
    EXPECT_EQ(write(nothing, block.data(), block.size()), block.size());
    close(nothing);
    monitored.pass(600);
    dispatcher->received = 30; // loaded again
    monitored.pass(600);
    EXPECT_EQ(monitored.reports().size(), 1);
    monitored.pass(600);
    ASSERT_EQ(monitored.reports().size(), 2);
    const zu_data report = monitored.reports()[1];
    EXPECT_EQ(report.name(), "pfmc_stat");

    const zu_data samples = nested(report, "cpu_list");
    EXPECT_EQ(samples.get_value("count", -1), 3);
    // A zero is not sent.
    const std::int64_t downloads[] = {-1, 700, 30}, uploads[] = {-1, 900, -1};
    for (int i = 0; i < 3; ++i) {
        SCOPED_TRACE(i);
        const zu_data sample = nested(samples, std::to_string(i));
        EXPECT_EQ(sample.get_value("download_bytes", -1), downloads[i]);
        EXPECT_EQ(sample.get_value("upload_bytes", -1), uploads[i]);
        EXPECT_GE(sample.get_value("cpu_unit_time", -1), 600'000);
        EXPECT_GT(sample.get_value("memory_size", -1), 1 << 20);
        EXPECT_GT(sample.get_value("virtual_size", -1), 0);
    }
    EXPECT_GE(nested(samples, "1").get_value("write_bytes", -1), block.size());

    const zu_data modules = nested(report, "dll_list");
    EXPECT_GT(modules.get_value("count", -1), 5);
    EXPECT_EQ(text_in(modules, "0"), platform::program_path());
    EXPECT_EQ(text_in(nested(report, "io_list"), "file"), "a.txt");
    EXPECT_EQ(io_list->calls, "start stop get ");

    monitored.reply({{"stat_strategy", 30}});
    monitored.pass(31);
    ASSERT_EQ(monitored.reports().size(), 3);
    EXPECT_EQ(monitored.reports()[2].encode(), "d4:name9:pfmc_state");
    monitored.reply({{"stat_strategy", 0}, {"stat_unit", 600}, {"stat_time", 2400}});
    monitored.on_frame([&] { monitored.host->UnregisterObject(io_list_service::iid); });
    EXPECT_EQ(io_list->calls, "start stop get start stop ");
    monitored.host->UnregisterObject(IDownloadDispatcher::iid);
}

TEST(monitor, does_next_what_the_reply_says) {
    constexpr std::uint64_t never = 0;
    constexpr std::int64_t wraps = (std::int64_t{1} << 32) / 1000 + 1; // 704 ms in 32 bits
    const struct {
        const char* reply;
        reply_values values;
        std::uint64_t next_report; // after so many seconds
    } cases[] = {
        {"nothing", {}, never},
        {"stop", {{"stat_strategy", day}}, never},
        {"negative", {{"stat_strategy", -1}, {"stat_unit", 1}}, never},
        {"ask again", {{"stat_strategy", 300}, {"stat_unit", 5}}, 300},
        {"ask again late", {{"stat_strategy", day - 1}}, day - 1},
        {"one tick", {{"stat_strategy", 0}, {"stat_unit", 500}, {"stat_time", 500}}, 500},
        {"no window", {{"stat_strategy", 0}}, 1},
        {"a day's period", {{"stat_strategy", 0}, {"stat_unit", day}, {"stat_time", day}}, never},
        {"a period that wraps", {{"stat_strategy", 0}, {"stat_unit", wraps}}, never},
        {"a negative period", {{"stat_strategy", 0}, {"stat_unit", -1}}, never},
    };
    for (const auto& [reply, values, next_report] : cases) {
        SCOPED_TRACE(reply);
        monitored_host monitored;
        monitored.reply(values);
        if (next_report > minute) {
            monitored.pass(next_report - minute);
            EXPECT_EQ(monitored.reports().size(), 1);
        }
        monitored.pass(next_report == never ? 3 * day : minute);
        EXPECT_EQ(monitored.reports().size(), next_report == never ? 1 : 2);
    }
}

TEST(monitor, sends_a_failed_report_again_but_not_for_ever) {
    monitored_host monitored;
    monitored.fail_report();
    monitored.pass(3 * minute);
    EXPECT_EQ(monitored.reports().size(), 2);
    monitored.reply({{"stat_strategy", 0}, {"stat_unit", 600}, {"stat_time", 1200}});
    monitored.pass(600);
    monitored.pass(600);
    for (std::size_t sent = 3; sent <= 5; ++sent) {
        ASSERT_EQ(monitored.reports().size(), sent);
        EXPECT_EQ(nested(monitored.reports().back(), "cpu_list").get_value("count", -1), 1);
        monitored.fail_report();
        monitored.pass(2 * minute);
        EXPECT_EQ(monitored.reports().size(), sent);
        monitored.pass(minute);
    }
    monitored.pass(day);
    EXPECT_EQ(monitored.reports().size(), 5);
}

TEST(monitor, stops_when_its_statistics_service_goes) {
    monitored_host monitored;
    monitored.reply({{"stat_strategy", 0}, {"stat_unit", 600}, {"stat_time", 600}});
    monitored.on_frame([&] { monitored.host->UnregisterObject(IZuStatistics::iid); });
    EXPECT_FALSE(monitored.statistics->source);
    monitored.pass(day);
    EXPECT_EQ(monitored.reports().size(), 1);
}

TEST(monitor, loads_when_it_is_asked_for_or_at_the_delay_that_was_set) {
    const STRING_EX library("Dorrin.dll");
    {
        monitored_host monitored(built_in_table);
        monitored.pass(day);
        EXPECT_TRUE(monitored.reports().empty());
        com_ptr<IZuPfmc> monitor;
        EXPECT_EQ(monitored.host->QueryObject(IZuPfmc::iid, monitor.out_void()), S_OK);
        EXPECT_EQ(monitored.reports().size(), 1);
        EXPECT_EQ(monitored.host->SetAutoLoadDelay(library, 600'000), S_OK);
    }
    monitored_host monitored(built_in_table);
    monitored.pass(8 * minute);
    EXPECT_TRUE(monitored.reports().empty());
    monitored.pass(3 * minute);
    EXPECT_EQ(monitored.reports().size(), 1);
    monitored.host->SetAutoLoadDelay(library, -1);
}

} // namespace
} // namespace dorrin

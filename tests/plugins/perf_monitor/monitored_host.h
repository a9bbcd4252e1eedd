// The host with the performance monitor, and a statistics service that the test plays.
#pragma once

#include "framework/started_frame.h"
#include "interfaces/servers/stat_object.h"
#include "interfaces/servers/zu_pfmc.h"
#include "interfaces/servers/zu_statistics.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/module.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/zu_data.h"

#include <map>
#include <string>
#include <vector>

namespace dorrin {

using plugin_support::STRING_EX;
using plugin_support::zu_data;

// Returns the record that is stored in another one under this name.
inline zu_data nested(const zu_data& record, const std::string& name) {
    com_ptr<IZuData> found;
    EXPECT_EQ(record.get()->GetData(STRING_EX(name), found.out()), S_OK) << name;
    return zu_data(found.get());
}

inline std::string text_in(const zu_data& record, const std::string& name) {
    std::string text;
    plugin_support::CStringSetter setter(&text);
    EXPECT_EQ(record.get()->GetString(STRING_EX(name), &setter), S_OK) << name;
    return text;
}

// Keeps the reports. The test answers them.
struct scripted_statistics final : platform::com_object<IZuStatistics> {
    HRESULT AddStatObject(IStatObject* added) override { return source = added, S_OK; }
    HRESULT RemoveStatObject(IStatObject* removed) override {
        EXPECT_EQ(source, removed);
        return source = nullptr, S_OK;
    }
    HRESULT ReportStatObject(guid report_id, IStatObject* reported) override {
        EXPECT_EQ(source, reported);
        last_id = report_id;
        com_ptr<IZuData> record;
        EXPECT_EQ(reported->GetData(record.out()), S_OK);
        reports.emplace_back().decode(zu_data(record.get()).encode());
        return S_OK;
    }
    HRESULT AddPassiveObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT RemovePassiveObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT ReportData(std::uint32_t, const char*, IZuData*) override { return E_NOTIMPL; }

    com_ptr<IStatObject> source;
    guid last_id{};
    std::vector<zu_data> reports;
};

constexpr const char* just_the_monitor = "Dorrin.dll;{8A1E8319-C1D0-4E32-8487-9EFE7AF61F7A}";
constexpr const char* with_tracker_agent =
    "Corvale.dll;{E3732DC9-1F77-44DC-A332-A686A8745F9E};Dorrin.dll;{8A1E8319-C1D0-4E32-8487-9EFE7AF61F7A}";
constexpr const char* built_in_table = "";

using reply_values = std::map<std::string, std::int64_t>;

class monitored_host {
public:
    explicit monitored_host(const char* plugins = just_the_monitor) {
        plugin_support::module_host = &*host;
        host->RegisterObject(IZuStatistics::iid, statistics.get());
        EXPECT_EQ(host->Init(STRING_EX(plugins)), S_OK);
        host->QueryObject(IAsynFrame::iid, frame_.out_void());
    }
    ~monitored_host() {
        statistics->reports.clear();
        frame_ = nullptr;
        host->Uninit();
        EXPECT_FALSE(statistics->source) << "the monitor is still registered";
        host->UnregisterObject(IZuStatistics::iid);
        plugin_support::module_host = nullptr;
        platform::set_tick64(before_);
    }

    void on_frame(const std::function<void()>& action) { framework::run_on(*frame_, action); }

    // Advances the clock and lets the due timers fire.
    void pass(std::uint64_t seconds) {
        platform::set_tick64(platform::tick64() + seconds * 1000);
        // One timer fires before each message, and the plug-ins, the host and the frame have some too.
        for (int i = 0; i < 20; ++i) on_frame([] {});
    }

    // Returns the reports so far.
    std::vector<zu_data> reports() {
        std::vector<zu_data> sent;
        on_frame([&] { sent = statistics->reports; });
        return sent;
    }

    // Answers the last report.
    void reply(const reply_values& values, std::int32_t result = 0) {
        zu_data record;
        for (const auto& [name, value] : values) record.set_value(name, value);
        on_frame([&] { statistics->source->OnReportResult(statistics->last_id, result, record.get()); });
    }
    void fail_report() { reply({}, -1); }

    const plugin_support::module_object<IDownloadLib> host{"Pindrel.dll", CLSID_DownloadLib};
    const com_ptr<scripted_statistics> statistics = platform::make_object<scripted_statistics>();

private:
    com_ptr<IAsynFrame> frame_;
    const std::uint64_t before_ = platform::tick64();
};

} // namespace dorrin

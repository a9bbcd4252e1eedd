/*
 * Runs the statistics service inside a plug-in host of its own, and supplies a source of records
 * that logs its replies. The constructor sets module_host and stores the settings, and after that
 * the host can be started. Starting it loads the plug-ins and fetches the frame and the service,
 * through which reports are then made, while on_frame runs test code on the frame. Stopping drops
 * both references before the host shuts down. The same host can be started again, and it then
 * finds the same data folder.
 */
#pragma once

#include "framework/started_frame.h"
#include "interfaces/host/download_lib.h"
#include "interfaces/host/setting.h"
#include "interfaces/servers/stat_object.h"
#include "interfaces/servers/zu_statistics.h"
#include "plugin_support/com/module.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/zu_data.h"
#include "support/environment.h"
#include "support/fixed_settings.h"
#include "support/scratch_folder.h"

namespace zu_stat {

using plugin_support::query_service;
using plugin_support::STRING_EX;
using plugin_support::zu_data;

inline constexpr guid report_id = "{0000002A-0000-0000-0000-000000000000}"_guid;

// A source of records, which logs the replies: "0 4" for a reply whose "value" is 4, "-1 0" for a failure.
class scripted_source final : public platform::com_object<IStatObject> {
public:
    explicit scripted_source(std::string name) : name_(std::move(name)) {}

    bool has_record = true;
    std::vector<std::string> replies;
    std::function<void()> on_reply = [] {};

    HRESULT GetName(IStringSetter* name) override { return plugin_support::return_string(name_, name); }
    // Without a record the call fails. Otherwise it builds a new one each time: the source
    // "source" gives the name "source_record" and the value 3.
    HRESULT GetData(IZuData** out) override {
        if (!has_record) return E_FAIL;
        zu_data record;
        record.set_name(name_ + "_record");
        record.set_value("value", 3);
        return record.get()->QueryInterface(IZuData::iid, reinterpret_cast<void**>(out));
    }
    HRESULT OnReportResult(guid, std::int32_t result, IZuData* reply) override {
        replies.push_back(std::to_string(result) + ' ' +
                          std::to_string(zu_data(reply).get_value("value", 0)));
        // The reply is logged by now, so the callback may call the service again, even to remove
        // this very source.
        on_reply();
        return S_OK;
    }

private:
    const std::string name_;
};

inline com_ptr<scripted_source> make_source(std::string name) {
    return platform::make_object<scripted_source>(std::move(name));
}

// The service in a host of its own, which has no further plug-ins than this needs.
class statistics_host {
protected:
    explicit statistics_host(const setting_values& settings = {}) {
        plugin_support::module_host = &*host_;
        store_settings(*query_service<ISetting>(), settings);
    }
    ~statistics_host() {
        stop();
        plugin_support::module_host = nullptr;
    }

    void start() { start_plugins(""); }
    void start_with_agent() { start_plugins("Corvale.dll;{E3732DC9-1F77-44DC-A332-A686A8745F9E};"); }
    // frame_ also tells whether the host runs, so a second call does nothing. Derived destructors
    // rely on this: they stop the host early, and the base destructor calls this again.
    void stop() {
        if (!frame_) return;
        frame_ = nullptr;
        service_ = nullptr;
        host_->Uninit();
    }

    void on_frame(const std::function<void()>& action) { framework::run_on(*frame_, action); }
    void report(const std::string& module, const char* name) {
        zu_data record;
        record.set_name(name);
        EXPECT_EQ(
            service_->ReportData(static_cast<std::uint32_t>(module.size()), module.data(), record.get()),
            S_OK);
    }

    // The order of these members matters: environment_ takes its paths from data_, and host_ is
    // made after both and destroyed before them.
    const scratch_folder data_;
    const environment environment_{{"XDG_CONFIG_HOME", "XDG_DATA_HOME"},
                                   {{"XDG_CONFIG_HOME", data_.native()}, {"XDG_DATA_HOME", data_.native()}}};
    const plugin_support::module_object<IDownloadLib> host_{"Pindrel.dll", CLSID_DownloadLib};
    com_ptr<IAsynFrame> frame_; // while the host runs
    com_ptr<IZuStatistics> service_;

private:
    // If Init fails, frame_ stays null, and a later stop() does not call Uninit.
    void start_plugins(const std::string& others) {
        const std::string plugins = others + "Sibbet.dll;{B86C153E-836B-489B-A333-930A7F22A1D4};"
                                             "stat.dll;{75CB3146-82EE-4C06-95DD-01B09FF38266}";
        ASSERT_EQ(host_->Init(STRING_EX(plugins)), S_OK);
        frame_ = query_service<IAsynFrame>();
        service_ = query_service<IZuStatistics>();
        ASSERT_TRUE(service_);
    }
};

} // namespace zu_stat

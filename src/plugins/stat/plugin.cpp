// The statistics plug-in's entry object and class table.
#include "interfaces/servers/download_lib_peer_id.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "plugins/stat/zu_statistic.h"

namespace zu_stat {
namespace {

using plugin_support::query_service;

constexpr guid CLSID_DownloadLibPlugin = "{75CB3146-82EE-4C06-95DD-01B09FF38266}"_guid;

std::string read_peer_id() {
    std::string id;
    plugin_support::CStringSetter setter(&id);
    if (const auto service = query_service<IDownloadLibPeerId>()) service->GetPeerId(&setter);
    return id;
}

class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        const HRESULT registered = platform::catch_bad_alloc([&] {
            plugin_support::create_setting(query_service<ISetting>().get());
            plugin_support::create_stat_data(query_service<IStatDat>().get());
            service_ = platform::make_object<CZuStatistic>(query_service<IBackAgent>(), read_peer_id());
            return host->RegisterObject(IZuStatistics::iid, service_.get());
        });
        if (failed(registered)) end();
        return registered;
    }

    HRESULT Unload() override {
        plugin_support::module_host->UnregisterObject(IZuStatistics::iid);
        end();
        return S_OK;
    }

private:
    void end() {
        if (service_) service_->stop();
        service_ = nullptr;
        plugin_support::destroy_stat_data();
        plugin_support::destroy_setting();
        detach();
    }

    com_ptr<CZuStatistic> service_;
};

} // namespace
} // namespace zu_stat

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {zu_stat::CLSID_DownloadLibPlugin, create_object<zu_stat::CDownloadLibPlugin>},
    };
    return classes;
}

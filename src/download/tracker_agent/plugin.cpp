// The tracker agent as the host loads it.
#include "download/tracker_agent/config/config_tcp_handler.h"
#include "download/tracker_agent/config/peer_conf.h"
#include "download/tracker_agent/service/back_agent.h"
#include "download/tracker_agent/traffic/p2p_statistic.h"
#include "interfaces/servers/peer_info_service.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/framework_client/frame_calls.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"

namespace corvale {
namespace {

using plugin_support::module_host;
using plugin_support::query_service;

constexpr guid CLSID_DownloadLibPlugin = "{E3732DC9-1F77-44DC-A332-A686A8745F9E}"_guid;

class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        if (!host) return E_FAIL;
        attach(host);
        plugin_support::create_stat_data(query_service<IStatDat>().get());
        plugin_support::create_setting(query_service<ISetting>().get());
        module_peer_conf = peer_conf(query_service<IPeerConf>());
        const HRESULT registered = platform::catch_bad_alloc([&] {
            if (!plugin_support::module_frame) return E_FAIL;
            calls_->set_frame(plugin_support::module_frame);
            configuration_.emplace();
            agent_ = platform::make_object<CBackAgent>();
            traffic_ = platform::make_object<CP2pStatistic>();
            const HRESULT result = host->RegisterObject(IBackAgent::iid, agent_.get());
            return failed(result) ? result : host->RegisterObject(IP2pStatistic::iid, traffic_.get());
        });
        if (failed(registered)) end();
        return registered;
    }

    HRESULT Unload() override {
        traffic_->Save();
        end();
        return S_OK;
    }

    // May come from any thread.
    HRESULT OnObjectRegistered(const guid& id, IUnknown*) override {
        if (id != peer_info_service::iid) return S_OK;
        return platform::catch_bad_alloc([this] {
            calls_->post([this] {
                if (configuration_) configuration_->on_peer_info();
                return S_OK;
            });
        });
    }

private:
    void end() {
        calls_->set_frame(nullptr); // drops what was posted
        module_host->UnregisterObject(IBackAgent::iid);
        module_host->UnregisterObject(IP2pStatistic::iid);
        if (const auto agent = std::move(agent_)) agent->uninit();
        traffic_ = nullptr;
        configuration_.reset();
        module_peer_conf = {};
        plugin_support::destroy_setting();
        plugin_support::destroy_stat_data();
        detach();
    }

    const com_ptr<plugin_support::frame_calls> calls_ = platform::make_object<plugin_support::frame_calls>();
    std::optional<config_tcp_handler> configuration_;
    com_ptr<CBackAgent> agent_;
    com_ptr<CP2pStatistic> traffic_;
};

} // namespace
} // namespace corvale

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {corvale::CLSID_DownloadLibPlugin, create_object<corvale::CDownloadLibPlugin>},
    };
    return classes;
}

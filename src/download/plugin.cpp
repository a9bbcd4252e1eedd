// The download manager as the host loads it.
#include "download/hub_protocol/hub_factory.h"
#include "download/tasks/service/p2sp_download.h"
#include "interfaces/dispatcher/download_dispatcher.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/back_agent.h"
#include "plugin_support/host_access/file_io_system.h"
#include "plugin_support/host_access/peer_info.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"

namespace ferrant {
namespace {

using plugin_support::module_host;
using plugin_support::query_service;

constexpr guid CLSID_DownloadLibPlugin = "{F2D97D87-6BDB-4471-B1DA-732982928EDD}"_guid;

// Fills the module-wide pointers to the host's services, then creates the download service and
// registers it. `end` takes this down in nearly the reverse order, both on Unload and after a Load
// that failed.
class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        plugin_support::create_stat_data(query_service<IStatDat>().get());
        plugin_support::create_setting(query_service<ISetting>().get());
        plugin_support::create_file_io_system(query_service<IFileIoSystem>().get());
        query_service<IDownloadDispatcher>(); // so that its plug-in loads first, and unloads last
        plugin_support::module_peer_info = query_service<peer_info_service>();
        plugin_support::module_back_agent = query_service<IBackAgent>();
        const HRESULT registered = platform::catch_bad_alloc([&] {
            // Without a frame no service is created, and the failure takes the same way out as a
            // refused registration.
            if (!plugin_support::module_frame) return E_FAIL;
            service_ = com_ptr<CP2spDownload>::attach(new CP2spDownload);
            return host->RegisterObject(IP2sp::iid, service_.get());
        });
        if (failed(registered)) end();
        return registered;
    }

    HRESULT Unload() override {
        // Comes before `end`, so that the host no longer offers the service when it is shut down.
        module_host->UnregisterObject(IP2sp::iid);
        end();
        return S_OK;
    }

private:
    void end() {
        // The move empties service_ before shut_down runs, and the reference held here is released
        // at the end of this statement, while the module pointers cleared below are still set. It
        // is null if Load failed before creating the service.
        if (const auto service = std::move(service_)) service->shut_down();
        set_hub_factory(nullptr); // it may use the agent
        plugin_support::module_back_agent = nullptr;
        plugin_support::module_peer_info = nullptr;
        plugin_support::destroy_file_io_system();
        plugin_support::destroy_stat_data();
        plugin_support::destroy_setting();
        detach();
    }

    com_ptr<CP2spDownload> service_;
};

} // namespace
} // namespace ferrant

std::span<const platform::class_entry> platform::library_classes() {
    // Static, because the returned span only points to the array and must stay valid after the
    // call.
    static constexpr class_entry classes[] = {
        {ferrant::CLSID_DownloadLibPlugin, create_object<ferrant::CDownloadLibPlugin>},
    };
    return classes;
}

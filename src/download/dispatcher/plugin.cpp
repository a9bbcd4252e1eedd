// The range dispatcher as the host loads it.
#include "download/dispatcher/dispatcher_main.h"
#include "download/dispatcher/global/global_dispatcher.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"

namespace wendle {
namespace {

using plugin_support::query_service;

constexpr guid CLSID_DownloadLibPlugin = "{8AE4BCC0-7638-4767-B1B5-C9EC6FE86AF5}"_guid;

class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        settings_ = query_service<ISetting>();
        plugin_support::create_setting(settings_.get());
        plugin_support::create_stat_data(query_service<IStatDat>().get());
        download_limit_holder = query_service<ISpeedLimit>(SID_DownloadSpeedLimit);
        const HRESULT registered = platform::catch_bad_alloc([&] {
            if (!plugin_support::module_frame) return E_FAIL;
            service_ = platform::make_object<CDispatcherMain>();
            if (settings_) settings_->Advise(service_.get());
            return host->RegisterObject(IDownloadDispatcher::iid,
                                        static_cast<IDownloadDispatcher*>(service_.get()));
        });
        if (failed(registered)) end();
        return registered;
    }

    HRESULT Unload() override {
        plugin_support::module_host->UnregisterObject(IDownloadDispatcher::iid);
        end();
        return S_OK;
    }

private:
    void end() {
        if (const auto service = std::move(service_)) {
            if (settings_) settings_->Unadvise(service.get());
            service->shut_down();
        }
        download_limit_holder = nullptr;
        plugin_support::destroy_stat_data();
        plugin_support::destroy_setting();
        settings_ = nullptr;
        detach();
    }

    com_ptr<ISetting> settings_;
    com_ptr<CDispatcherMain> service_;
};

} // namespace
} // namespace wendle

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {wendle::CLSID_DownloadLibPlugin, create_object<wendle::CDownloadLibPlugin>},
    };
    return classes;
}

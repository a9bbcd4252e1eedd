// The performance monitor as the host loads it.
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/setting.h"
#include "plugins/perf_monitor/pfmc_control.h"

namespace dorrin {
namespace {

constexpr guid CLSID_DownloadLibPlugin = "{8A1E8319-C1D0-4E32-8487-9EFE7AF61F7A}"_guid;

class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        plugin_support::create_setting(plugin_support::query_service<ISetting>().get());
        const HRESULT registered = platform::catch_bad_alloc([&] {
            if (!plugin_support::module_frame) return E_FAIL;
            monitor_ = platform::make_object<CPfmcControlImp>();
            return host->RegisterObject(IZuPfmc::iid, static_cast<IZuPfmc*>(monitor_.get()));
        });
        if (failed(registered))
            end();
        else
            monitor_->start();
        return registered;
    }

    HRESULT Unload() override {
        monitor_->stop();
        plugin_support::module_host->UnregisterObject(IZuPfmc::iid);
        end();
        return S_OK;
    }

    HRESULT OnObjectUnregistered(const guid& id, IUnknown*) override {
        if (monitor_) monitor_->release_service(id);
        return S_OK;
    }

private:
    void end() {
        monitor_ = nullptr;
        plugin_support::destroy_setting();
        detach();
    }

    com_ptr<CPfmcControlImp> monitor_;
};

} // namespace
} // namespace dorrin

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {dorrin::CLSID_DownloadLibPlugin, create_object<dorrin::CDownloadLibPlugin>},
    };
    return classes;
}

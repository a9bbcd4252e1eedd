// The disk cache as the host loads it.
#include "download/cache/file_io_system_imp.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/setting.h"

namespace brundle {
namespace {

constexpr guid CLSID_DownloadLibPlugin = "{86524B8D-699B-413B-997E-64AB39DF4F0E}"_guid;

class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        com_ptr<ISetting> settings;
        host->QueryObject(ISetting::iid, settings.out_void());
        plugin_support::create_setting(settings.get());
        const HRESULT registered = platform::catch_bad_alloc([&] {
            if (!plugin_support::module_frame) return E_FAIL;
            service_ = platform::make_object<CFileIoSystemImp>();
            return host->RegisterObject(IFileIoSystem::iid, service_.get());
        });
        if (failed(registered)) end();
        return registered;
    }

    HRESULT Unload() override {
        plugin_support::module_host->UnregisterObject(IFileIoSystem::iid);
        end();
        return S_OK;
    }

private:
    void end() {
        if (const auto service = std::move(service_)) service->shut_down();
        plugin_support::destroy_setting();
        detach();
    }

    com_ptr<CFileIoSystemImp> service_;
};

} // namespace
} // namespace brundle

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {brundle::CLSID_DownloadLibPlugin, create_object<brundle::CDownloadLibPlugin>},
    };
    return classes;
}

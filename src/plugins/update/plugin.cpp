// The update control's entry object and class table.
#include "interfaces/servers/download_lib_peer_id.h"
#include "interfaces/tasks/p2sp.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugins/update/update_ctrl.h"

namespace quorel {
namespace {

constexpr guid CLSID_DownloadLibPlugin = "{D28B235D-4DFC-4CAF-9CF2-61C6199AA713}"_guid;

class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        plugin_support::create_setting(plugin_support::query_service<ISetting>().get());
        download_service_ = plugin_support::query_service<IP2sp>();
        const HRESULT registered = platform::catch_bad_alloc([&] {
            const auto peer_id = plugin_support::query_service<IDownloadLibPeerId>();
            if (!plugin_support::module_frame || !download_service_ || !peer_id) return E_FAIL;
            std::string id;
            plugin_support::CStringSetter setter(&id);
            peer_id->GetPeerId(&setter);
            control_ = platform::make_object<CUpdateCtrl>(id);
            return host->RegisterObject(IUpdateCtrl::iid, control_.get());
        });
        if (failed(registered)) end();
        return registered;
    }

    HRESULT Unload() override {
        plugin_support::module_host->UnregisterObject(IUpdateCtrl::iid);
        end();
        return S_OK;
    }

private:
    void end() {
        if (const auto control = std::move(control_)) control->shut_down();
        download_service_ = nullptr;
        plugin_support::destroy_setting();
        detach();
    }

    com_ptr<IP2sp> download_service_; // an installation without it gets no updates
    com_ptr<CUpdateCtrl> control_;
};

} // namespace
} // namespace quorel

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {quorel::CLSID_DownloadLibPlugin, create_object<quorel::CDownloadLibPlugin>},
    };
    return classes;
}

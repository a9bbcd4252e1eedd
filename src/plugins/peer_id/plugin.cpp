// The peer id plug-in's entry object and class table.
#include "interfaces/servers/download_lib_peer_id.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "plugins/peer_id/peer_id_builder.h"

#include <algorithm>

namespace sibbet {
namespace {

using platform::catch_bad_alloc;

constexpr guid CLSID_DownloadLibPlugin = "{B86C153E-836B-489B-A333-930A7F22A1D4}"_guid;
constexpr guid CLSID_ZuPeerId = "{5D72952F-2B8B-41BA-835F-464346928269}"_guid;

class CDownloadLibPeerId final : public platform::com_object<IDownloadLibPeerId> {
public:
    HRESULT GetPeerId(IStringSetter* id) override {
        if (!id) return E_INVALIDARG;
        plugin_support::return_string(builder_->id(), id);
        return S_OK;
    }

private:
    const plugin_support::singleton_use<peer_id_builder> builder_;
};

class CZuPeerId final : public platform::com_object<IZuPeerId> {
public:
    HRESULT GetPeerId(std::uint32_t product_flags, char* buffer, std::uint32_t* length) override {
        if (!buffer || !length) return E_INVALIDARG;
        return catch_bad_alloc([&] {
            const std::string id = peer_id_builder::build(product_flags);
            if (*length < id.size()) return buffer_too_small;
            std::ranges::copy(id, buffer);
            *length = static_cast<std::uint32_t>(id.size());
            return S_OK;
        });
    }
};

class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        com_ptr<IStatDat> statistics;
        com_ptr<ISetting> settings;
        host->QueryObject(IStatDat::iid, statistics.out_void());
        host->QueryObject(ISetting::iid, settings.out_void());
        plugin_support::create_stat_data(statistics.get());
        plugin_support::create_setting(settings.get());
        const HRESULT registered = catch_bad_alloc([&] {
            return host->RegisterObject(IDownloadLibPeerId::iid,
                                        platform::make_object<CDownloadLibPeerId>().get());
        });
        if (failed(registered)) end();
        return registered;
    }

    HRESULT Unload() override {
        plugin_support::module_host->UnregisterObject(IDownloadLibPeerId::iid);
        end();
        return S_OK;
    }

private:
    void end() {
        plugin_support::destroy_setting();
        plugin_support::destroy_stat_data();
        detach();
    }
};

} // namespace
} // namespace sibbet

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {sibbet::CLSID_DownloadLibPlugin, create_object<sibbet::CDownloadLibPlugin>},
        {sibbet::CLSID_ZuPeerId, create_object<sibbet::CZuPeerId>},
    };
    return classes;
}

// The sync engine as the host loads it.
#include "interfaces/servers/download_lib_peer_id.h"
#include "interfaces/tasks/p2sp.h"
#include "platform/debug_text.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "sync_engine/base/client_record.h"
#include "sync_engine/session/dispatcher/sync_dispatcher.h"
#include "sync_engine/session/engine/halvesta_object.h"

namespace halvesta {
namespace {

using plugin_support::module_host;
using plugin_support::module_setting;
using plugin_support::query_service;

constexpr guid CLSID_DownloadLibPlugin = "{B15875F3-B715-4F50-AECD-B4764D5C21B5}"_guid;

// The host gets only E_FAIL, so the missing part is named in the debug text.
HRESULT fail_without(std::string_view what) {
    platform::write_debug_text("the sync engine cannot start without " + std::string(what));
    return E_FAIL;
}

// Needs module_setting, so start() calls it only after create_setting. Without a stored value,
// wrap_with_http is true.
client_record describe_client(IDownloadLibPeerId& peer_ids) {
    client_record client;
    plugin_support::CStringSetter peer_id(&client.peer_id);
    peer_ids.GetPeerId(&peer_id);
    client.product_release_id = static_cast<std::uint32_t>(module_setting.get_product_release_id());
    client.wrap_with_http = module_setting.get_bool("system", "wrap_with_http", true);
    return client;
}

// The engine from Load to Unload. Its object refuses all calls before any other part goes away.
class running_engine {
public:
    explicit running_engine(locale_module locale) : locale_(std::move(locale)) {
        object_->attach(dispatcher_, stores_);
    }
    // The object is reference-counted and may outlive the engine, so it must let go of the
    // dispatcher and the stores while they still exist.
    ~running_engine() { object_->detach(); }

    HRESULT register_object() {
        const HRESULT registered = module_host->RegisterObject(IHalvesta::iid, object_.get());
        // Login is announced only once the host has accepted the object; after a failure Load
        // takes the engine down again.
        if (succeeded(registered)) dispatcher_.status().notify_login_started();
        return registered;
    }

private:
    // The order of these members matters: the dispatcher is built from the three above it, so it
    // must come last, and it is then destroyed first.
    const locale_module locale_;
    const com_ptr<CHalvesta> object_ = platform::make_object<CHalvesta>();
    engine_stores stores_;
    sync_dispatcher dispatcher_{stores_, object_->events(), locale_};
};

class CDownloadLibPlugin final : public plugin_support::plugin_object {
public:
    HRESULT GetPluginFlags(std::uint32_t*) override { return S_OK; }

    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        const HRESULT result = platform::catch_bad_alloc([&] { return start(); });
        // start() can fail at any step and leaves the cleaning up to this call.
        if (failed(result)) end();
        return result;
    }

    HRESULT Unload() override {
        // The engine goes first, so the object is already detached while it is still registered.
        // The host pointer is needed for unregistering, so end() with its detach() comes last.
        engine_.reset();
        module_host->UnregisterObject(IHalvesta::iid);
        end();
        return S_OK;
    }

private:
    // Checks what the engine depends on, step by step, and builds the engine only when everything
    // is there. Each missing part ends the start with E_FAIL.
    HRESULT start() {
        locale_module locale;
        if (!locale.load()) return fail_without("the texts in the folder Locales");
        // The speed limit service is only tested for here; the pointer is dropped at once.
        if (!plugin_support::module_frame || !query_service<ISpeedLimit>(SID_DownloadSpeedLimit))
            return fail_without("the frame");
        // Asking also makes its plug-in load before this one, and so unload after it.
        if (!query_service<IP2sp>()) return fail_without("the download service");

        const com_ptr<ISetting> settings = query_service<ISetting>();
        const com_ptr<IStatDat2> statistics = query_service<IStatDat>().as<IStatDat2>();
        if (!settings || !statistics) return fail_without("the host's stores");
        plugin_support::create_setting(settings.get());
        plugin_support::create_stat_data(statistics.get());

        const com_ptr<IDownloadLibPeerId> peer_ids = query_service<IDownloadLibPeerId>();
        if (!peer_ids) return fail_without("the peer id service");
        // Filled in before the engine is built, so that its parts can read it from their
        // constructors on.
        this_client = describe_client(*peer_ids);

        // The constructor attaches the object before it is registered, so the host never gets one
        // without a dispatcher.
        return engine_.emplace(std::move(locale)).register_object();
    }

    // Runs after Unload and after a failed Load, when the engine may not exist; resetting an empty
    // optional does nothing. The engine goes before the statistics and settings that it may use.
    void end() {
        engine_.reset();
        plugin_support::destroy_stat_data();
        plugin_support::destroy_setting();
        detach();
    }

    // Empty except between a successful start and Unload, so the engine's life does not depend on
    // when the plug-in object itself is released.
    std::optional<running_engine> engine_;
};

} // namespace
} // namespace halvesta

std::span<const platform::class_entry> platform::library_classes() {
    // Static, because the returned span only points to the table.
    static constexpr class_entry classes[] = {
        {halvesta::CLSID_DownloadLibPlugin, create_object<halvesta::CDownloadLibPlugin>},
    };
    return classes;
}

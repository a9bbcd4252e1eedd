/*
 * Implements a plug-in that leaves its results to the test's script; PLUGIN_NAME tells one from
 * another. Load fetches the script from the host, asks it for the result and registers the object
 * as a service only on success, while Unload takes these steps back.
 */
#include "host/plugins/script.h"
#include "plugin_support/com/plugin_object.h"

namespace {

class script_plugin final : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override {
        attach(host);
        host->QueryObject(IPluginScript::iid, script_.out_void());
        const HRESULT result = script_->OnLoad(PLUGIN_NAME);
        if (succeeded(result))
            host->RegisterObject(service_of(PLUGIN_NAME), static_cast<IDownloadLibPlugin*>(this));
        else
            leave();
        return result;
    }
    HRESULT Unload() override {
        // This must come before leave(), which clears module_host.
        plugin_support::module_host->UnregisterObject(service_of(PLUGIN_NAME));
        script_->OnUnload(PLUGIN_NAME);
        leave();
        return S_OK;
    }

private:
    void* find_other_interface(const guid& id) override {
        return id == service_of(PLUGIN_NAME) ? static_cast<IDownloadLibPlugin*>(this) : nullptr;
    }
    void leave() {
        script_ = nullptr;
        detach();
        plugin_support::module_host = nullptr; // this library may stay mapped
    }

    com_ptr<IPluginScript> script_;
};

} // namespace

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {{script_plugin_class, create_object<script_plugin>}};
    return classes;
}

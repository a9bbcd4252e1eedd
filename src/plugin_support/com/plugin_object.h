#pragma once

#include "interfaces/host/download_lib.h"
#include "interfaces/host/download_lib_events.h"
#include "interfaces/host/download_lib_plugin.h"
#include "interfaces/host/language_service.h"
#include "platform/com/com_object.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/text/charset.h"

namespace plugin_support {

// The host that has loaded this library. Whoever holds an object of the plug-in after its Unload keeps the
// library loaded, but not the host alive.
inline com_ptr<IDownloadLib> module_host;

// Returns the host's service with this id, loading its plug-in if necessary, or null if there is none.
template <class I>
com_ptr<I> query_service(const guid& id = I::iid) {
    com_ptr<I> service;
    if (module_host) module_host->QueryObject(id, service.out_void());
    return service;
}

// Returns the host's service with this id, or null if none is registered. It loads no plug-in.
template <class I>
com_ptr<I> query_registered_service() {
    com_ptr<I> service;
    if (module_host) module_host->QueryRegisteredObject(I::iid, service.out_void());
    return service;
}

// The base class of every plug-in's entry object. A derived Load calls attach, queries the services it needs,
// creates its singletons and registers its own services. Unload undoes this in reverse order and ends with
// detach. A Load that fails must do the same, because Unload is then not called.
class plugin_object : public platform::com_object<IDownloadLibPlugin, IDownloadLibEvents> {
public:
    HRESULT GetPluginFlags(std::uint32_t* flags) override { return *flags = 0, S_OK; }
    HRESULT CanStayResident() override { return 1; }

    // Override these to receive the host's events.
    HRESULT OnObjectRegistered(const guid&, IUnknown*) override { return S_OK; }
    HRESULT OnObjectUnregistered(const guid&, IUnknown*) override { return S_OK; }
    HRESULT OnInit() override { return S_OK; }
    HRESULT OnUninit() override { return S_OK; }

protected:
    // Its successor may be loaded already, while somebody still holds this one.
    ~plugin_object() override { debug_assert(!is_attached_); } // Unload or a failed Load did not detach

    void attach(IDownloadLib* host) {
        is_attached_ = true;
        module_host = host;
        host->Advise(this);
        host->QueryObject(IAsynFrame::iid, module_frame.out_void());
        com_ptr<ILanguageService> language;
        host->QueryObject(ILanguageService::iid, language.out_void());
        charset_analyser::instance().set_mlang(language.get());
    }
    void detach() {
        charset_analyser::instance().release();
        module_host->Unadvise(this);
        module_frame = nullptr;
        module_host = nullptr;
        is_attached_ = false;
    }

private:
    bool is_attached_ = false;
};

} // namespace plugin_support

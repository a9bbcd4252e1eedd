#pragma once

#include "interfaces/download_lib.h"
#include "interfaces/download_lib_events.h"
#include "interfaces/download_lib_plugin.h"
#include "interfaces/language_service.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/text/charset.h"

namespace plugin_support {

// The host that loaded this library last. It stays known until the library is gone.
inline com_ptr<IDownloadLib> module_host;

// What the object that the host loads has in common in every plug-in. A plug-in's own Load begins with
// attach, then fetches the services it needs, makes its singletons over them, and registers what it offers.
// Unload undoes this in reverse and ends with detach; so does a Load that fails, for no Unload will follow.
class plugin_object : public platform::com_object<IDownloadLibPlugin, IDownloadLibEvents> {
public:
    HRESULT GetPluginFlags(std::uint32_t* flags) override { return *flags = 0, S_OK; }
    HRESULT CanStayResident() override { return 1; }

    // A plug-in that wants the host's notices overrides them.
    HRESULT OnObjectRegistered(const guid&, IUnknown*) override { return S_OK; }
    HRESULT OnObjectUnregistered(const guid&, IUnknown*) override { return S_OK; }
    HRESULT OnInit() override { return S_OK; }
    HRESULT OnUninit() override { return S_OK; }

protected:
    void attach(IDownloadLib* host) {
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
    }
};

} // namespace plugin_support

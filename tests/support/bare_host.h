/*
 * Gives plugins under test a host that they can subscribe to but that offers nothing else. Sinks
 * are added and removed through the events raiser, and Init tells them that the host is ready. The
 * other calls fail without touching their output arguments, so a caller must not read those
 * afterwards.
 */
#pragma once

#include "interfaces/host/download_lib.h"
#include "interfaces/host/download_lib_events.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/events_raiser.h"

// A host without any service.
class bare_host : public platform::com_object<IDownloadLib>,
                  public plugin_support::CEventsRaiser<IDownloadLibEvents> {
public:
    // Both base classes have a function of this name, so the interface's one is passed on
    // explicitly; a plain call would call itself.
    HRESULT Advise(IDownloadLibEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IDownloadLibEvents* sink) override { return CEventsRaiser::Unadvise(sink); }
    HRESULT GetFlags(std::uint32_t*) override { return E_NOTIMPL; }
    // Raises the event before it returns, and succeeds whatever the sinks do with it.
    HRESULT Init(tagSTRING) override { return raise(&IDownloadLibEvents::OnInit), S_OK; }
    HRESULT Uninit() override { return E_NOTIMPL; }
    HRESULT RegisterObject(const guid&, IUnknown*) override { return E_NOTIMPL; }
    HRESULT UnregisterObject(const guid&) override { return E_NOTIMPL; }
    // Differs from its neighbours in its code: the answer is that there is no such interface, not
    // that the call is unsupported.
    HRESULT QueryObject(const guid&, void**) override { return E_NOINTERFACE; }
    HRESULT QueryRegisteredObject(const guid&, void**) override { return E_NOTIMPL; }
    HRESULT CreateObject(const guid&, const guid&, void**) override { return E_NOTIMPL; }
    HRESULT LoadPlugin(tagSTRING, guid) override { return E_NOTIMPL; }
    HRESULT UnloadPlugin(tagSTRING) override { return E_NOTIMPL; }
    HRESULT EnumPlugins(IStringArraySetter*) override { return E_NOTIMPL; }
    HRESULT SetAutoLoadDelay(tagSTRING, std::int32_t) override { return E_NOTIMPL; }
};

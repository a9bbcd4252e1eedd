#include "plugin_support/com/plugin_object.h"

#include "plugin_support/com/events_raiser.h"

#include <gtest/gtest.h>

namespace {

using platform::com_object;
using platform::make_object;

// A host without any service.
class bare_host : public com_object<IDownloadLib>, public plugin_support::CEventsRaiser<IDownloadLibEvents> {
public:
    HRESULT Advise(IDownloadLibEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IDownloadLibEvents* sink) override { return CEventsRaiser::Unadvise(sink); }
    HRESULT GetFlags(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT Init(tagSTRING) override { return raise(&IDownloadLibEvents::OnInit), S_OK; }
    HRESULT Uninit() override { return E_NOTIMPL; }
    HRESULT RegisterObject(const guid&, IUnknown*) override { return E_NOTIMPL; }
    HRESULT UnregisterObject(const guid&) override { return E_NOTIMPL; }
    HRESULT QueryObject(const guid&, void**) override { return E_NOINTERFACE; }
    HRESULT QueryRegisteredObject(const guid&, void**) override { return E_NOTIMPL; }
    HRESULT CreateObject(const guid&, const guid&, void**) override { return E_NOTIMPL; }
    HRESULT LoadPlugin(tagSTRING, guid) override { return E_NOTIMPL; }
    HRESULT UnloadPlugin(tagSTRING) override { return E_NOTIMPL; }
    HRESULT EnumPlugins(IStringArraySetter*) override { return E_NOTIMPL; }
    HRESULT SetAutoLoadDelay(tagSTRING, std::int32_t) override { return E_NOTIMPL; }
};

class minimal_plugin : public plugin_support::plugin_object {
public:
    HRESULT Load(IDownloadLib* host) override { return attach(host), S_OK; }
    HRESULT Unload() override { return detach(), S_OK; }
    HRESULT OnInit() override { return ++notices, S_OK; }

    int notices = 0;
};

TEST(plugin_object, is_notified_by_its_host_while_it_is_loaded) {
    const auto host = make_object<bare_host>();
    auto plugin = make_object<minimal_plugin>();
    EXPECT_EQ(plugin->Load(host.get()), S_OK); // also without a frame
    EXPECT_EQ(plugin_support::module_host, host.get());
    host->Init({});
    EXPECT_EQ(plugin->notices, 1);
    EXPECT_EQ(plugin->Unload(), S_OK);
    host->Init({});
    EXPECT_EQ(plugin->notices, 1);

    std::uint32_t flags = 1;
    EXPECT_EQ(plugin->GetPluginFlags(&flags), S_OK);
    EXPECT_EQ(flags, 0u);
    EXPECT_EQ(plugin->CanStayResident(), 1);
    plugin_support::module_host = nullptr;
}

} // namespace

#include "plugin_support/com/plugin_object.h"

#include "support/bare_host.h"

#include <gtest/gtest.h>

namespace {

using platform::make_object;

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

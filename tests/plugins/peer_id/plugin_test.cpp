#include "interfaces/host/download_lib.h"
#include "interfaces/servers/download_lib_peer_id.h"
#include "plugin_support/com/module.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

#include <gtest/gtest.h>

namespace {

TEST(plugin, offers_the_id_while_it_is_loaded) {
    const plugin_support::module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    ASSERT_TRUE(host);
    ASSERT_EQ(host->Init(plugin_support::STRING_EX("Sibbet.dll;{B86C153E-836B-489B-A333-930A7F22A1D4}")),
              S_OK);
    std::string id;
    {
        com_ptr<IDownloadLibPeerId> service;
        ASSERT_EQ(host->QueryObject(IDownloadLibPeerId::iid, service.out_void()), S_OK);
        plugin_support::CStringSetter setter(&id);
        EXPECT_EQ(service->GetPeerId(&setter), S_OK);
    }
    EXPECT_EQ(id.size(), 16);
    EXPECT_EQ(host->Uninit(), S_OK);
    com_ptr<IUnknown> service;
    EXPECT_EQ(host->QueryObject(IDownloadLibPeerId::iid, service.out_void()), E_NOINTERFACE);
}

TEST(plugin, makes_ids_for_other_products) {
    const platform::unique_handle library = platform::load_library("Sibbet.dll");
    {
        com_ptr<IZuPeerId> maker;
        ASSERT_TRUE(plugin_support::create_instance_from_module(
            library.get(), "{5D72952F-2B8B-41BA-835F-464346928269}"_guid, IZuPeerId::iid, maker.out_void()));
        char id[16] = {};
        std::uint32_t length = 15;
        EXPECT_EQ(maker->GetPeerId(0x80, id, &length), IZuPeerId::buffer_too_small);
        EXPECT_EQ(id[0], 0);
        length = 16;
        EXPECT_EQ(maker->GetPeerId(0x80, id, &length), S_OK);
        EXPECT_EQ(id[15], 'A');
    }
    EXPECT_TRUE(plugin_support::module_can_unload(library.get()));
}

} // namespace

#include "host/scripted_host.h"
#include "interfaces/frame/speed_limit.h"
#include "interfaces/host/connect_info.h"
#include "interfaces/host/download_lib_utility.h"
#include "interfaces/host/zu_data.h"
#include "platform/text/text.h"
#include "plugin_support/text/charset.h"

namespace pindrel {
namespace {

using testing::ElementsAre;

template <class T>
com_ptr<T> find(IDownloadLib& host, const guid& id = T::iid) {
    com_ptr<T> service;
    host.QueryObject(id, service.out_void());
    return service;
}

struct notice_log : platform::com_object<IDownloadLibEvents> {
    HRESULT OnObjectRegistered(const guid& id, IUnknown*) override { return note("+", id); }
    HRESULT OnObjectUnregistered(const guid& id, IUnknown*) override { return note("-", id); }
    HRESULT OnInit() override { return note("init"); }
    HRESULT OnUninit() override { return note("uninit"); }

    HRESULT note(const std::string& event) {
        events.push_back(event);
        return S_OK;
    }
    HRESULT note(const char* sign, const guid& id) {
        const auto known = names.find(id);
        return known == names.end() ? S_OK : note(sign + known->second);
    }

    std::map<guid, std::string> names{{ISetting::iid, "settings"},
                                      {IDownloadLibUtility::iid, "utility"},
                                      {IGlobalExportObject::iid, "export"},
                                      {SID_DownloadSpeedLimit, "limit"},
                                      {IAsynFrame::iid, "frame"}};
    std::vector<std::string> events;
};

TEST(host, notifies_of_its_life_cycle_and_its_services) {
    scripted_host system{{"finch", -1}};
    const auto log = platform::make_object<notice_log>();
    EXPECT_EQ(system.host->Advise(log.get()), S_OK);
    ASSERT_EQ(system.host->Init({}), S_OK);
    EXPECT_EQ(system.host->Init({}), S_OK); // calls are counted
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_THAT(log->events, ElementsAre("+settings", "+utility", "+export", "+limit", "+frame", "init"));
    log->events.clear();
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_THAT(log->events, ElementsAre("uninit", "-frame", "-limit", "-settings", "-utility", "-export"));
    EXPECT_EQ(system.host->Uninit(), E_UNEXPECTED);
}

TEST(host, offers_a_service_while_it_is_registered) {
    constexpr guid id = IDownloadLibEvents::iid;
    scripted_host system{};
    const auto first = platform::make_object<notice_log>(), second = platform::make_object<notice_log>();
    EXPECT_EQ(system.host->RegisterObject(id, first.get()), S_OK);
    EXPECT_EQ(system.host->RegisterObject(id, second.get()), E_UNEXPECTED);
    EXPECT_EQ(find<IDownloadLibEvents>(*system.host), first.get());
    EXPECT_EQ(system.host->UnregisterObject(id), S_OK);
    EXPECT_EQ(system.host->UnregisterObject(id), E_UNEXPECTED);
    EXPECT_FALSE(find<IDownloadLibEvents>(*system.host));
    EXPECT_TRUE(find<ISetting>(*system.host)); // always
}

TEST(host, makes_records_and_connection_infos) {
    scripted_host system{};
    com_ptr<IUnknown> made;
    const auto create = [&](const guid& class_id, const guid& id) {
        return system.host->CreateObject(class_id, id, made.out_void());
    };
    EXPECT_EQ(create(CLSID_ZuData, IZuData::iid), S_OK);
    EXPECT_EQ(create(CLSID_ZuData, IUnknown::iid), E_FAIL);
    EXPECT_EQ(create(CLSID_ConnectInfo, IConnectInfo::iid), S_OK);
    EXPECT_EQ(create(CLSID_ConnectInfo, IZuData::iid), E_NOINTERFACE);
    EXPECT_FALSE(made);
    EXPECT_EQ(create(IZuData::iid, IZuData::iid), E_FAIL);
}

TEST(host, helps_to_read_texts_in_other_encodings) {
    scripted_host system{{"finch", -1}};
    ASSERT_EQ(system.host->Init({}), S_OK);
    const std::string russian =
        "\u041C\u044B \u0445\u0440\u0430\u043D\u0438\u043C \u0444\u0430\u0439\u043B\u044B";
    const std::string received = *platform::to_code_page(1251, platform::to_utf16(russian));
    EXPECT_EQ(plugin_support::to_utf8(received), russian);
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_EQ(plugin_support::to_utf8(received), received);
}

TEST(host, answers_the_same_after_a_failed_start) {
    scripted_host system{{"finch", -1}};
    system.settings->set_string("com_plugin", "framework_dll", "none.dll");
    EXPECT_EQ(system.host->Init({}), E_FAIL);
    EXPECT_EQ(system.host->Init({}), E_FAIL);
    EXPECT_EQ(system.host->UnloadPlugin({}), E_FAIL);
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_EQ(system.host->Uninit(), S_OK);

    system.settings->set_string("com_plugin", "framework_dll", "framework.dll");
    EXPECT_EQ(system.host->Init({}), S_OK);
    EXPECT_EQ(system.host->Uninit(), S_OK);
}

TEST(host, applies_the_users_speed_limit) {
    scripted_host system{{"finch", -1}};
    const auto limit = [&] {
        const auto limiter = find<ISpeedLimit>(*system.host, SID_DownloadSpeedLimit);
        std::uint32_t bytes = 0;
        if (limiter) limiter->GetLimit(&bytes);
        return bytes;
    };
    ASSERT_EQ(system.host->Init({}), S_OK);
    const auto user = find<IGlobalExportObject>(*system.host);
    EXPECT_EQ(limit(), ISpeedLimit::unlimited);
    EXPECT_EQ(user->SetDownloadSpeedLimit(50'000), S_OK);
    system.pass(0);
    EXPECT_EQ(limit(), 50'000u);
    EXPECT_EQ(user->ClearDownloadSpeedLimit(), S_OK);
    system.pass(0);
    EXPECT_EQ(limit(), ISpeedLimit::unlimited);
    EXPECT_EQ(user->CallBackAgent(0), E_NOINTERFACE);
    EXPECT_EQ(system.host->Uninit(), S_OK);

    EXPECT_EQ(limit(), 0u); // there is no limiter
    EXPECT_EQ(user->SetDownloadSpeedLimit(7), S_OK);
    ASSERT_EQ(system.host->Init({}), S_OK);
    EXPECT_EQ(limit(), 7u);
    EXPECT_EQ(system.host->Uninit(), S_OK);
}

} // namespace
} // namespace pindrel
